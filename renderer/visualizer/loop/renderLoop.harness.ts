/*
 * Mounts the render loop with a real renderer and a real instrument on a canvas in the page, for
 * tests that need actual pixels. The audio side is replaced: a small source hands on the models
 * that a test says, and the session reports a status that the test may change. Nothing runs by
 * itself; each `step` waits for one animation frame and passes its time to the loop. Call
 * `unmount` at the end to free the instrument, the renderer and the page element.
 */
import { IcosahedronGeometry, PerspectiveCamera, Scene, type WebGPURenderer } from 'three/webgpu';
import {
  type CompleteAudioFeatureModel,
  type ControlValues,
  getDefaultControlValues,
  resolveRenderQualityProfile,
} from '#engine';
import type { AudioSession } from '../../audio/session/audioSession';
import { createVisualizerRenderer } from '../../host/createVisualizerRenderer';
import { createRuntimeDiagnostics } from '../diagnostics/runtimeDiagnostics';
import type { FeatureSource } from '../runtime/featureSource';
import { createRaymarchInstrument } from '../runtime/raymarchInstrument';
import { createRenderLoop } from './renderLoop';
import type { RenderLoopProps } from './renderLoopProps';

/** A source that says what the test lets it say. */
export function createSourceFixture() {
  // Each entry is the whole argument list of one subscription, so that a single delete removes all
  // its callbacks together.
  const listeners = new Set<Parameters<FeatureSource['subscribeObservations']>>();
  let latest: CompleteAudioFeatureModel | null = null;
  return {
    source: {
      subscribeObservations(...listener: Parameters<FeatureSource['subscribeObservations']>) {
        listeners.add(listener);
        return () => void listeners.delete(listener);
      },
      readLatestFeatureModel: () => latest,
      readBasis: () => null,
      getStatus: () => ({}),
    } satisfies FeatureSource,
    say(model: CompleteAudioFeatureModel) {
      // Set before the listeners are called, so one that reads the latest model in its callback
      // gets this one.
      latest = model;
      for (const [onModel] of listeners) onModel(model);
    },
    revoke() {
      latest = null;
      // The revocation callback is third in the list and may be left out.
      for (const [, , onRevoke] of listeners) onRevoke?.();
    },
  };
}

export async function mountLoop({
  width = 320,
  height = 200,
  forceWebGL = false,
  controls = {},
  props = {},
}: {
  width?: number;
  height?: number;
  forceWebGL?: boolean;
  controls?: Partial<ControlValues>;
  props?: Partial<RenderLoopProps>;
} = {}) {
  const frame = document.createElement('div');
  // Fixed at the corner with a size in pixels: the canvas fills it, and the same numbers go to the
  // loop as its surface size and to the camera as its aspect, 320 / 200 = 1.6 by default.
  frame.style.cssText = `position:fixed;left:0;top:0;width:${width}px;height:${height}px;background:#000`;
  const canvas = document.createElement('canvas');
  canvas.style.cssText = 'width:100%;height:100%;display:block';
  frame.append(canvas);
  document.body.append(frame);
  const gl: WebGPURenderer = await createVisualizerRenderer({ canvas }, forceWebGL, {
    alpha: false,
    initialPixelRatio: 1,
  });
  const scene = new Scene();
  const camera = new PerspectiveCamera(65, width / height, 0.1, 100);
  camera.position.set(4.5, 4.5, 4.5);
  camera.lookAt(0, 0, 0);
  const { source, say, revoke } = createSourceFixture();
  const controlsRef = { current: { ...getDefaultControlValues(), ...controls } };
  const instrument = createRaymarchInstrument({
    geometry: new IcosahedronGeometry(0.6, 1),
    source,
    useWebGL: forceWebGL,
  });
  // The loop asks whether an instrument hangs in the scene, so it has to be added before the first
  // step.
  scene.add(instrument.points);
  const runtimeDiagnosticsRef = { current: createRuntimeDiagnostics() };
  const sourceStatus = { isPlaying: true };
  let previousSeconds = 0;
  const loop = createRenderLoop({
    audioSession: {
      getStatus: () => sourceStatus,
      readClockSnapshot(time: number) {
        // Measured from the last read, so the time between two steps counts in full, however long
        // the test waited.
        const deltaTime = time - previousSeconds;
        previousSeconds = time;
        return { clockMode: 'playback', time, deltaTime };
      },
    } as unknown as AudioSession,
    instrumentRef: { current: instrument },
    featureSourceRef: { current: source },
    runtimeDiagnosticsRef,
    lastLiveInputRuntimeStatusRef: { current: null },
    lastAudioIssueSignatureRef: { current: null },
    // Requests for another frame are dropped, which leaves the pace to `step`.
    requestFrame: () => {},
    props: {
      audioFeatureAuthorityRole: 'local-producer',
      camera,
      scene,
      gl,
      controlsRef,
      ensurePipeline: () => null,
      postNodesRef: { current: null },
      renderProfile: resolveRenderQualityProfile(),
      ...props,
    },
  });
  const step = () =>
    new Promise<void>((resolve) =>
      requestAnimationFrame((nowMs) => {
        // Runs inside the callback, and the promise resolves after it, so an awaited step means
        // that the loop has handled that frame.
        loop.frame({
          scene,
          camera,
          elapsedSeconds: nowMs / 1000,
          freeRunning: true,
          surfaceSize: { width, height },
          canvasPixelRatio: 1,
        });
        resolve();
      }),
    );
  return {
    loop,
    instrument,
    gl,
    canvas,
    camera,
    scene,
    say,
    revoke,
    sourceStatus,
    step,
    diagnostics: () => runtimeDiagnosticsRef.current,
    unmount() {
      // The instrument goes first, while the renderer that drew it still exists.
      instrument.dispose();
      gl.dispose();
      frame.remove();
    },
  };
}
