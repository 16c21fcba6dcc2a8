import { _roots } from '@react-three/fiber';
import { createRoot } from 'react-dom/client';
import type { WebGPURenderer } from 'three/webgpu';
import { afterEach, expect, test, vi } from 'vitest';
import { createCoordinatorRuntime } from '../../desktop/output/coordinator/coordinatorRuntime';
import { getAudioSession } from '../audio/getAudioSession';
import { whenFrameShown } from '../visualizer/gpu/createVisualizerRenderer';
import { OutputStageApp } from './OutputStageApp';
import { drawOutputCompositorFrame } from './outputCompositor';
import { createShow, until } from './stageShow.fixture';

let unmount = () => {};
afterEach(() => unmount());

/** Opens the stage page on a small canvas, with a coordinator of its own. */
function openStage({ platform = 'darwin' } = {}) {
  const element = document.body.appendChild(document.createElement('div'));
  element.style.cssText = 'position: relative; width: 320px; height: 240px; contain: layout';
  const coordinator = createCoordinatorRuntime();
  const show = createShow(coordinator);
  const root = createRoot(element);
  root.render(
    <OutputStageApp address="https://page.test/?outputSink=syphon" api={{ ...show.api, platform }} />,
  );
  unmount = () => {
    root.unmount();
    element.remove();
    coordinator.dispose();
  };
  /** A small copy of what the hall sees. */
  const look = async () => {
    const canvas = element.querySelector('canvas')!;
    await whenFrameShown(_roots.get(canvas)!.store.getState().gl as unknown as WebGPURenderer);
    const copy = new OffscreenCanvas(32, 24).getContext('2d', { willReadFrequently: true })!;
    copy.drawImage(canvas, 0, 0, 32, 24);
    return [...copy.getImageData(0, 0, 32, 24).data];
  };
  return { ...show, element, look };
}

const MICROPHONE = { deviceId: 'default', deviceLabel: 'Microphone', liveInputKind: 'live' };
const FROM_ABOVE = {
  mode: 'explicit',
  pose: { position: { x: 0, y: 5, z: 0 }, target: { x: 0, y: 0, z: 0 }, up: { x: 0, y: 0, z: -1 }, fov: 65 },
};

test('the main window leads the stage: its picture, its microphone, and again after a broken line', async () => {
  const openDevice = vi.spyOn(navigator.mediaDevices, 'getUserMedia');
  const { bootstrap, command, cut, look, pushDemand, reports, status } = openStage();
  bootstrap();
  await until(() => status()?.authoritativeReady);
  expect(status()).toMatchObject({ phase: 'ready', bootstrapEpoch: 1, stageRenderer: 'webgpu', error: null });
  expect(status()!.lastRenderedFieldState).toBe('idle');

  const fromTheSide = await look();
  const camera = command('camera:apply-state', 'camera', { cameraIntent: FROM_ABOVE });
  await until(() => status()?.lastRenderedCameraPose?.position.y === 5);
  expect(status()!.appliedRequestIds.camera).toBe(camera);
  expect(await look()).not.toEqual(fromTheSide);

  const start = command('live-input:start', 'liveInputToggle', { requestedLiveInputSelection: MICROPHONE });
  await until(() => status()?.phase === 'starting-live-input');
  expect(status()!.transition).toMatchObject({ kind: 'live-start', requestId: start });
  await until(() => status()?.phase === 'live');
  expect(reports().filter(({ liveToggleRequestId }) => liveToggleRequestId === start)).toHaveLength(1);
  expect(status()).toMatchObject({
    liveInputActive: true,
    selectedLiveInputDeviceId: 'default',
    cameraActive: true,
  });
  await until(() => status()?.lastRenderedFieldState === 'active');
  await until(() => globalThis.__tesselPerfMetrics?.render?.materialOutputVisible);

  command('controls:live-sync', 'controls', { controls: { boundaryMode: 'dirichlet' } });
  const { featureRuntime } = getAudioSession();
  await until(() => featureRuntime.readLatestFeatureModel()?.topology.boundaryMode === 'dirichlet');

  const change = command('controls:live-sync', 'controls', { controls: { densityGain: 0.2 } });
  await until(() => status()?.appliedRequestIds.controls === change);
  expect(reports().filter((report) => report.renderedControlsRequestId === change)).toHaveLength(1);

  const before = status()!;
  for (let reconnection = 1; reconnection <= 10; reconnection++) {
    const former = status()!.sinkSessionId;
    cut();
    await until(() => status()!.sinkSessionId !== former && status()!.authoritativeReady);
    await until(() => status()!.appliedRequestIds.controls === change);
  }
  expect(status()).toMatchObject({
    phase: 'live',
    lastRenderedCameraPose: before.lastRenderedCameraPose,
    appliedRequestIds: before.appliedRequestIds,
    recoveryEpoch: 10,
    error: null,
  });
  expect(openDevice).toHaveBeenCalledOnce();

  // Nobody sees the program now, and yet what is commanded has to be proved by a frame.
  pushDemand(false);
  await until(async () => {
    const drawn = reports().length;
    await new Promise((resolve) => setTimeout(resolve, 1000));
    return reports().length === drawn;
  });
  const stop = command('live-input:stop', 'liveInputToggle', { desiredActive: false });
  await until(() => status()?.phase === 'ready');
  expect(status()!.transition).toEqual({ kind: 'live-stop', requestId: stop, stageAck: 'rendered-idle' });
  expect(status()!.canonicalLive.settled).toBe(true);
}, 300_000);

test('a lost GPU takes the picture away only for a moment', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { bootstrap, element, look, status } = openStage();
  bootstrap();
  await until(() => status()?.authoritativeReady);
  const canvas = element.querySelector('canvas')!;
  const renderer = _roots.get(canvas)!.store.getState().gl as unknown as WebGPURenderer;
  (renderer.backend as unknown as { device: GPUDevice }).device.destroy();
  // The library keeps quiet about a device that the page itself gave up.
  renderer.onDeviceLost({ api: 'WebGPU', message: 'gone', reason: null, originalEvent: {} } as never);
  await until(() => {
    const next = element.querySelector('canvas');
    return next && next !== canvas && _roots.get(next)?.store.getState().gl;
  });
  await until(async () => (await look()).some((value, index) => index % 4 !== 3 && value > 20));
  vi.restoreAllMocks();
}, 300_000);

test('where a window does not hand on what WebGPU draws, frames go over another canvas, and one may fail', async () => {
  const { bootstrap, element, reports, status } = openStage({ platform: 'win32' });
  bootstrap();
  await until(() => status()?.authoritativeReady);
  const compositor = element.querySelector<HTMLCanvasElement>('.stage-compositor')!;
  expect([compositor.width, compositor.height]).toEqual([320, 240]);

  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const transfer = vi.spyOn(ImageBitmapRenderingContext.prototype, 'transferFromImageBitmap');
  transfer.mockImplementationOnce(() => {
    throw new Error('The window is gone');
  });
  await until(() => log.mock.calls.length > 0);
  const drawn = reports().length;
  await until(() => reports().length > drawn + 2);
  vi.restoreAllMocks();

  const bitmap = await createImageBitmap(new ImageData(1, 1));
  expect(drawOutputCompositorFrame(compositor, { bitmap, width: 0, height: 1 })).toBe(false);
  expect(bitmap.width).toBe(0);
}, 300_000);
