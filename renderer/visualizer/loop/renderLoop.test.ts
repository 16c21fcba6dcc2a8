import { PerspectiveCamera, Scene, type WebGPURenderer } from 'three/webgpu';
import { describe, expect, test, vi } from 'vitest';
import {
  type CompleteAudioFeatureModel,
  createRendererFeatureFrame,
  getDefaultControlValues,
  resolveRenderQualityProfile,
} from '#engine';
import type { AudioSession } from '../../audio/session/audioSession';
import { createRuntimeDiagnostics } from '../diagnostics/runtimeDiagnostics';
import type { SurfaceControls } from '../runtime/controlApplication';
import { createModelFixture, createTopologyFixture } from '../runtime/featureModel.fixture';
import type { FeatureSource } from '../runtime/featureSource';
import { prepareRaymarchPresentation } from '../runtime/presentationPreparation';
import type { RaymarchInstrument } from '../runtime/raymarchInstrument';
import { failClosedRaymarchRuntime, tickRaymarchRuntime } from '../runtime/raymarchTick';
import { createRuntimeStateFixture } from '../runtime/runtimeState.fixture';
import { updateSceneMotion } from '../runtime/sceneMotion';
import type { ExternalFrameState } from './frameClocks';
import type { FrameReceipt } from './frameReceipt';
import { createRenderLoop } from './renderLoop';
import type { FrameState, RenderLoopProps } from './renderLoopProps';

const topology = createTopologyFixture();
const heard = (frameId: number, change = {}) =>
  createModelFixture({ frameId, endSample: frameId * 800, ...change }, topology);

/** A loop over a runtime that keeps its books but draws nothing, on a canvas whose callbacks the test makes. */
function createSurface(props: Partial<RenderLoopProps> = {}) {
  const scene = new Scene();
  const camera = new PerspectiveCamera();
  const runtime = createRuntimeStateFixture();
  const runtimeState = runtime.state;
  scene.add(runtimeState.points);
  const draw = vi.fn();
  const applied: SurfaceControls[] = [];
  let controlsVersion = 0;
  let appliedVersion = -1;
  const instrument = {
    runtime: { method: 'raymarch' },
    runtimeState,
    points: runtimeState.points,
    get controlsVersion() {
      return controlsVersion;
    },
    invalidateControls: () => void controlsVersion++,
    applyControls({ controls }: { controls: SurfaceControls }) {
      const controlsChanged = appliedVersion !== controlsVersion;
      appliedVersion = controlsVersion;
      if (controlsChanged) applied.push(controls);
      return { controlsChanged, output: { outputMode: 'opaque', smaaEnabled: true } };
    },
    prepare: ({ featureModel, ...request }: Parameters<RaymarchInstrument['prepare']>[0]) =>
      prepareRaymarchPresentation(runtimeState, { ...request, featureFrame: featureModel }),
    tick(frame: Parameters<RaymarchInstrument['tick']>[0]) {
      tickRaymarchRuntime({ ...frame, runtimeState });
      return { terminalVisualIdle: false, resumedFromVisualIdle: false };
    },
    failClosed: (frame: Parameters<RaymarchInstrument['failClosed']>[0]) =>
      failClosedRaymarchRuntime(runtimeState, frame),
    move: ({ controls, deltaTime, featureFrame }: Parameters<RaymarchInstrument['move']>[0]) =>
      updateSceneMotion(runtimeState, controls, deltaTime, featureFrame),
    shouldBypassTemporalHistory: () => false,
    draw: ({ draw: drawNow }: { draw: () => void }) => drawNow(),
    renderScene: draw,
  } as unknown as RaymarchInstrument;

  const gl = {
    initialized: true,
    backend: { device: { adapterInfo: {}, queue: { onSubmittedWorkDone: async () => {} } } },
    domElement: { width: 64, height: 64 },
    getPixelRatio: () => 1,
    setPixelRatio: vi.fn(),
    getRenderTarget: () => null,
    setRenderTarget: () => {},
    compileAsync: async () => {},
  } as unknown as WebGPURenderer;

  const sound = { latest: null as CompleteAudioFeatureModel | null, isPlaying: false };
  const receipts: FrameReceipt[] = [];
  const states: FrameState[] = [];
  const controlsRef = { current: getDefaultControlValues() };
  let seconds = 0;
  let readSeconds = 0;
  const source = {
    readLatestFeatureModel: () => sound.latest,
    getStatus: () => ({}),
  } as unknown as FeatureSource;
  const allProps: RenderLoopProps = {
    audioFeatureAuthorityRole: 'local-producer',
    camera,
    scene,
    gl,
    controlsRef,
    ensurePipeline: () => null,
    postNodesRef: { current: null },
    renderProfile: resolveRenderQualityProfile(),
    onStageRender: (receipt) => receipts.push(receipt),
    onFrameState: (state) => states.push(state),
    ...props,
  };
  const runtimeDiagnosticsRef = { current: createRuntimeDiagnostics() };
  const loop = createRenderLoop({
    audioSession: {
      getStatus: () => ({ isPlaying: sound.isPlaying }),
      readClockSnapshot() {
        const deltaTime = seconds - readSeconds;
        readSeconds = seconds;
        return { clockMode: 'playback', time: seconds, deltaTime };
      },
    } as unknown as AudioSession,
    instrumentRef: { current: instrument },
    featureSourceRef: { current: source },
    runtimeDiagnosticsRef,
    lastLiveInputRuntimeStatusRef: { current: null },
    lastAudioIssueSignatureRef: { current: null },
    requestFrame: () => {},
    props: allProps,
  });
  /** Runs display frames; answers how many of them were drawn. */
  async function frames(count: number, { freeRunning = true } = {}) {
    const before = draw.mock.calls.length;
    for (let frame = 0; frame < count; frame++) {
      seconds += 1 / 60;
      loop.frame({
        scene,
        camera,
        elapsedSeconds: seconds,
        freeRunning,
        surfaceSize: { width: 64, height: 64 },
        canvasPixelRatio: 1,
      });
      await new Promise((resolve) => setTimeout(resolve));
    }
    return draw.mock.calls.length - before;
  }
  return {
    loop,
    frames,
    sound,
    receipts,
    states,
    applied,
    runtime,
    camera,
    controlsRef,
    props: allProps,
    diagnostics: () => runtimeDiagnosticsRef.current,
  };
}

/** A surface on which the first sound is already to be seen. */
async function createPlayingSurface(props: Partial<RenderLoopProps> = {}) {
  const surface = createSurface(props);
  surface.sound.isPlaying = true;
  surface.sound.latest = heard(1);
  await surface.frames(8);
  expect(surface.runtime.state.volumeMesh.visible).toBe(true);
  return surface;
}

describe('what is drawn', () => {
  test('the logo while nothing sounds, nothing while the picture of a sound compiles, then the volume', async () => {
    const { frames, sound, runtime, states, receipts } = createSurface();
    let finish = () => {};
    runtime.compile = () => new Promise<void>((resolve) => (finish = resolve));
    expect(await frames(3)).toBe(3);
    expect(runtime.state.idleOverlay.visible).toBe(true);
    expect(states.at(-1)).toMatchObject({ featureFrame: { fieldState: 'idle' }, frameSequence: null });
    expect(receipts.at(-1)).toMatchObject({ renderedObservation: null });

    sound.isPlaying = true;
    sound.latest = heard(1);
    expect(await frames(5)).toBe(0);
    finish();
    await frames(4);
    expect(runtime.state.volumeMesh.visible).toBe(true);
    expect(receipts.at(-1)?.renderedObservation).toMatchObject({ frameId: 1, endSample: 800 });
  });

  test('a picture in which nothing changes is not drawn again, until something does', async () => {
    const surface = await createPlayingSurface();
    const { frames, sound, camera, loop, controlsRef, diagnostics } = surface;
    expect(await frames(10)).toBe(0);
    expect(diagnostics().unchangedFrameCount).toBeGreaterThanOrEqual(10);

    sound.latest = heard(2);
    expect(await frames(10)).toBe(1);
    camera.position.x += 1;
    expect(await frames(10)).toBe(1);
    loop.queueStructuralControls({ ...controlsRef.current, densityGain: 1 });
    expect(await frames(10)).toBe(1);
    loop.requestPresentation();
    expect(await frames(10)).toBe(1);
    loop.queueStructuralControls({ ...controlsRef.current, rotationMode: 'manual' });
    expect(await frames(10)).toBe(10);
  });

  test('on a canvas that only calls when asked, every frame is drawn', async () => {
    const { frames } = await createPlayingSurface();
    expect(await frames(3, { freeRunning: false })).toBe(3);
  });
});

describe('controls', () => {
  test('changes that arrive while the picture compiles are applied once, with the newest values', async () => {
    const { frames, sound, runtime, applied, loop, controlsRef } = createSurface();
    let finish = () => {};
    runtime.compile = () => new Promise<void>((resolve) => (finish = resolve));
    sound.latest = heard(1);
    sound.isPlaying = true;
    await frames(2);
    const before = applied.length;
    for (const densityGain of [1, 2]) {
      loop.queueStructuralControls({ ...controlsRef.current, densityGain });
      await frames(2);
    }
    expect(applied).toHaveLength(before);
    finish();
    await frames(6);
    expect(applied.slice(before).map(({ densityGain }) => densityGain)).toEqual([2]);
  });

  test('a live control signal takes the newest controls, and the receipt says so', async () => {
    const signal = { version: 1 };
    const surface = await createPlayingSurface({ liveControlSignalRef: { current: signal } });
    surface.controlsRef.current = { ...surface.controlsRef.current, densityGain: 0.7 };
    await surface.frames(2);
    expect(surface.applied.at(-1)?.densityGain).not.toBe(0.7);
    signal.version = 5;
    await surface.frames(2);
    expect(surface.applied.at(-1)?.densityGain).toBe(0.7);
    expect(surface.receipts.at(-1)?.liveControlVersion).toBe(5);
  });
});

test('a paced surface draws every second frame with the time of both', async () => {
  const surface = await createPlayingSurface({ framePacingFps: 30 });
  const started = performance.now();
  let nowMs = started;
  vi.spyOn(performance, 'now').mockImplementation(() => nowMs);
  surface.states.length = 0;
  for (let frame = 0; frame < 12; frame++) {
    nowMs += 1000 / 60;
    await surface.frames(1);
  }
  vi.restoreAllMocks();
  expect(surface.states.length).toBe(6);
  expect(surface.states.at(-1)?.deltaTime).toBeCloseTo(1 / 30);
});

test('a surface that follows another page draws what arrives from there, once, and tells when it is gone', async () => {
  const externalFrameRef: { current: ExternalFrameState | null } = { current: null };
  const surface = createSurface({ audioFeatureAuthorityRole: 'external-consumer', externalFrameRef });
  const arrive = (frameId: number) => {
    externalFrameRef.current = {
      featureFrame: createRendererFeatureFrame(heard(frameId))!,
      status: { isPlaying: true },
      clockMode: 'live',
      time: frameId / 60,
      deltaTime: 1 / 60,
      frameSequence: frameId,
    };
  };
  arrive(1);
  await surface.frames(8);
  expect(surface.runtime.state.volumeMesh.visible).toBe(true);
  surface.states.length = 0;
  arrive(2);
  await surface.frames(5);
  expect(surface.states.map(({ frameSequence }) => frameSequence)).toEqual([2]);
  externalFrameRef.current = null;
  await surface.frames(5);
  expect(surface.states.slice(1).map(({ featureFrame }) => featureFrame)).toEqual([{ fieldState: 'idle' }]);
  expect(surface.runtime.state.volumeMesh.visible).toBe(false);
});

test('without presentation only changes are drawn, and the draw after a gap starts its history afresh', async () => {
  const surface = await createPlayingSurface({ presentationEnabled: false });
  expect(await surface.frames(5, { freeRunning: false })).toBe(0);
  surface.loop.requestPresentation();
  expect(await surface.frames(5, { freeRunning: false })).toBe(1);
});

test('a renderer that cannot tell when it is done is refused', async () => {
  const gl = { backend: { isWebGPUBackend: true, device: { queue: {} } } } as unknown as WebGPURenderer;
  const surface = createSurface({ gl });
  await expect(surface.frames(1)).rejects.toThrow('Native GPU completion is unavailable');
});
