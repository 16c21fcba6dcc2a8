/*
 * Runs the visualizer in a real page and judges it by its pixels, its frame states and its
 * published metrics. The first test follows one session in order: idle, playing, paused, orbited,
 * and renewed after the loss of the GPU device; each stage builds on the one before. The second
 * mounts the bare canvas and changes the pixel density under it. Nearly all waiting is done by
 * polling, because frames arrive at no fixed time.
 */
import { _roots } from '@react-three/fiber';
import { createRoot } from 'react-dom/client';
import type { WebGPURenderer } from 'three/webgpu';
import { expect, test, vi } from 'vitest';
import { DEFAULT_CAMERA_POSE, getDefaultControlValues } from '#engine';
import { getAudioSession } from '../../audio/getAudioSession';
import { BareVisualizer } from '../development/BareVisualizer';
import { createGeneratedMusic } from '../development/generatedMusic';
import { whenFrameShown } from '../gpu/createVisualizerRenderer';
import type { FrameState } from '../loop/renderLoopProps';
import { RenderCanvas } from './RenderCanvas';

/**
 * The condition may be asynchronous, which the wait for a pause below relies on.
 */
const until = (condition: () => unknown) => vi.waitUntil(condition, { timeout: 50_000, interval: 30 });
const rest = (durationMs: number) => new Promise((resolve) => setTimeout(resolve, durationMs));

/**
 * Undefined as long as no metrics are published, which `until` takes for not yet.
 */
const isVolumeVisible = () => globalThis.__tesselPerfMetrics?.render?.materialOutputVisible;

/** A small copy of what the canvas shows. */
async function look(element: HTMLElement) {
  const canvas = element.querySelector('canvas')!;
  const renderer = _roots.get(canvas)!.store.getState().gl as unknown as WebGPURenderer;
  // Waits for a shown frame before copying, as the canvas might otherwise have nothing to copy.
  await whenFrameShown(renderer);
  const copy = new OffscreenCanvas(32, 24).getContext('2d', { willReadFrequently: true })!;
  copy.drawImage(canvas, 0, 0, 32, 24);
  return { canvas, renderer, pixels: [...copy.getImageData(0, 0, 32, 24).data] };
}

test('music becomes a moving volume: it can be orbited, rests in a pause, and comes back after a lost GPU', async () => {
  const element = document.body.appendChild(document.createElement('div'));
  element.style.cssText = 'width: 160px; height: 120px';
  const root = createRoot(element);
  const states: FrameState[] = [];
  root.render(<BareVisualizer onFrameState={(state) => states.push(state)} />);
  await until(() => states.length > 2);
  // Before any music is loaded the frame carries no more than the idle state.
  expect(states.at(-1)?.featureFrame).toEqual({ fieldState: 'idle' });

  const session = getAudioSession();
  expect(await session.loadAudio(URL.createObjectURL(createGeneratedMusic(200)))).toBe(true);
  await session.playPauseAudio();
  await until(isVolumeVisible);
  const first = await look(element);
  // Every fourth byte is alpha and is left out: an opaque black picture would pass with its 255.
  expect(Math.max(...first.pixels.filter((_, index) => index % 4 !== 3))).toBeGreaterThan(20);
  await rest(400);
  // Two looks 400 ms apart must differ, which shows that the volume moves.
  expect((await look(element)).pixels).not.toEqual(first.pixels);

  await session.playPauseAudio();
  const countDrawn = () => globalThis.__tesselPerfMetrics!.completedFrameCount;
  let drawn = -1;
  // The pause is reached when half a second passes without a completed frame. The count is kept in
  // `drawn`, to prove later that the drag made the loop draw again.
  await until(async () => {
    const before = countDrawn();
    await rest(500);
    drawn = countDrawn();
    return drawn === before;
  });

  const { canvas, renderer } = await look(element);
  const before = states.at(-1)!.cameraPose!;
  const drag = (type: string, clientX: number) =>
    canvas.dispatchEvent(
      new PointerEvent(type, { pointerId: 1, button: 0, buttons: 1, clientX, clientY: 60, bubbles: true }),
    );
  // The browser knows no active pointer with this id and would throw on capture, so both calls are
  // replaced.
  canvas.setPointerCapture = canvas.releasePointerCapture = () => {};
  drag('pointerdown', 40);
  // Six moves from 40 to 90, with pauses that give the page time to handle each.
  for (let clientX = 40; clientX < 100; clientX += 10) {
    drag('pointermove', clientX);
    await rest(20);
  }
  drag('pointerup', 100);
  // The music is still paused here, so both the new position and the new frames come from the
  // drag.
  await until(() => states.at(-1)!.cameraPose!.position.x !== before.position.x);
  await until(() => countDrawn() > drawn);

  await session.playPauseAudio();
  (renderer.backend as unknown as { device: GPUDevice }).device.destroy();
  // The library keeps quiet about a device that the page itself gave up.
  renderer.onDeviceLost({ api: 'WebGPU', message: 'gone', reason: null, originalEvent: {} } as never);
  // Frame states carry the generation of their renderer; 1 shows that the next one has taken over
  // from 0.
  await until(() => states.at(-1)?.runtimeGeneration === 1);
  await until(isVolumeVisible);
  root.unmount();
  // The metrics go away after the unmounting and not within it, so the end of the loop is awaited
  // too.
  await until(() => !globalThis.__tesselPerfMetrics);
  session.stopAudio();
  element.remove();
}, 180_000);

test('on a screen of another density the picture has the pixels of that screen', async () => {
  // Replaces the getter, because the page cannot change its real density.
  const density = vi.spyOn(window, 'devicePixelRatio', 'get').mockReturnValue(1);
  const element = document.body.appendChild(document.createElement('div'));
  element.style.cssText = 'width: 160px; height: 120px';
  const root = createRoot(element);
  root.render(
    <RenderCanvas
      audioFeatureAuthorityRole="local-producer"
      cameraPose={DEFAULT_CAMERA_POSE}
      controlsRef={{ current: getDefaultControlValues() }}
      onRuntimeFailure={() => {}}
      performanceProfile="max-quality"
      setIsEngineReady={() => {}}
      usesWebGl={false}
      visualizationMethod="raymarch"
    />,
  );
  const isAsWideAs = (width: number) => () => element.querySelector('canvas')?.width === width;
  await until(isAsWideAs(160));
  density.mockReturnValue(2);
  // The element keeps its 160 CSS pixels; at density 2 the canvas must have 320.
  await until(isAsWideAs(320));
  root.unmount();
  element.remove();
  // Gives the real density back, so that the mocked one does not outlast this test.
  vi.restoreAllMocks();
});
