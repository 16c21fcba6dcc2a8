/*
 * Builds a render loop that tests can drive frame by frame without a GPU, a canvas or real audio.
 * Callers change `sound` or the controls, then await `frames`, which moves a shared clock on and
 * calls the loop once per display frame. The instrument runs the real preparation, tick, failure
 * and motion functions on a fixture state, while its last step merely records a drawing. What the
 * loop reports is gathered in arrays that tests read afterwards. The second builder goes on from
 * there to a surface that already has sound.
 */
import { PerspectiveCamera, Scene, type WebGPURenderer } from 'three/webgpu';
import {
  type AudioSourcePhase,
  type CompleteAudioFeatureModel,
  getDefaultControlValues,
  resolveRenderQualityProfile,
} from '#engine';
import type { AudioSession } from '../../audio/session/audioSession';
import { createRuntimeDiagnostics } from '../diagnostics/runtimeDiagnostics';
import type { SurfaceControls } from '../runtime/controlApplication';
import { createModelFixture, createTopologyFixture } from '../runtime/featureModel.fixture';
import type { FeatureSource } from '../runtime/featureSource';
import { revokeRaymarchObservations } from '../runtime/observationAdmission';
import { prepareRaymarchPresentation } from '../runtime/presentationPreparation';
import type { RaymarchInstrument } from '../runtime/raymarchInstrument';
import { failClosedRaymarchRuntime, tickRaymarchRuntime } from '../runtime/raymarchTick';
import { createRuntimeStateFixture } from '../runtime/runtimeState.fixture';
import { updateSceneMotion } from '../runtime/sceneMotion';
import type { FrameReceipt } from './frameReceipt';
import { createRenderLoop } from './renderLoop';
import type { FrameState, RenderLoopProps } from './renderLoopProps';

/**
 * Shared by the models made here, so that two of them differ in their frame and not in their
 * topology.
 */
const topology = createTopologyFixture();
/** The sound of this moment, as the analysis tells it. */
export const heard = (frameId: number, change = {}) =>
  createModelFixture({ frameId, endSample: frameId * 800, ...change }, topology);

/** A loop over a runtime that keeps its books but draws nothing, on a canvas whose callbacks the test makes. */
export function createSurface(
  props: Partial<RenderLoopProps> = {},
  backend: object = { device: { adapterInfo: {}, queue: { onSubmittedWorkDone: async () => {} } } },
) {
  const scene = new Scene();
  const camera = new PerspectiveCamera();
  const runtime = createRuntimeStateFixture();
  const runtimeState = runtime.state;
  scene.add(runtimeState.points);
  const drawings: { readonly pixelRatio: number; readonly steps: number | undefined }[] = [];
  let pixelRatio = 1;
  let askedFor = 0;
  const applied: SurfaceControls[] = [];
  let controlsVersion = 0;
  // Starts apart from controlsVersion, so the first application counts as a change.
  let appliedVersion = -1;
  const instrument = {
    runtime: { method: 'raymarch' },
    runtimeState,
    points: runtimeState.points,
    // A getter, because the loop has to see the count as it stands now; a plain property would
    // keep the 0 from construction.
    get controlsVersion() {
      return controlsVersion;
    },
    invalidateControls: () => void controlsVersion++,
    applyControls({ controls }: { controls: SurfaceControls }) {
      const controlsChanged = appliedVersion !== controlsVersion;
      appliedVersion = controlsVersion;
      // Compares with the controls applied before these, so it must stay ahead of the push below.
      // Switching just the HUD on gives controlsChanged true but pictureChanged false: the scene
      // itself looks the same.
      const pictureChanged =
        controlsChanged && applied.at(-1)?.performanceHudEnabled === controls.performanceHudEnabled;
      if (controlsChanged) applied.push(controls);
      return { controlsChanged, pictureChanged, output: { outputMode: 'opaque', smaaEnabled: true } };
    },
    prepareTables: () => {},
    // The loop's `featureModel` goes by the name `featureFrame` in the real preparation.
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
    // Runs the drawing at once, so it is already counted when the loop's frame returns.
    draw: ({ draw: drawNow }: { draw: () => void }) => drawNow(),
    // Stands in for the GPU work. The ratio and the steps are copied at this moment, so later
    // changes of quality leave earlier entries as they were.
    renderScene: () => void drawings.push({ pixelRatio, steps: runtimeState.effectiveRaymarchSteps }),
  } as unknown as RaymarchInstrument;

  const gl = {
    initialized: true,
    backend,
    domElement: { width: 64, height: 64 },
    getPixelRatio: () => pixelRatio,
    // The ratio is kept for getPixelRatio and for the entries in `drawings`.
    setPixelRatio(ratio: number) {
      pixelRatio = ratio;
    },
    getRenderTarget: () => null,
    setRenderTarget: () => {},
    compileAsync: async () => {},
  } as unknown as WebGPURenderer;

  const sound = {
    latest: null as CompleteAudioFeatureModel | null,
    isPlaying: false,
    phase: 'empty' as AudioSourcePhase,
  };
  const receipts: FrameReceipt[] = [];
  const states: FrameState[] = [];
  const controlsRef = { current: getDefaultControlValues() };
  let seconds = 0;
  let readSeconds = 0;
  const source = {
    // Reads `sound` anew on each call, so a test can assign another model between two frames.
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
    // These two collectors come before the spread of `props`: a test that passes its own callback
    // replaces the collector, and the matching array then stays empty.
    onStageRender: (receipt) => receipts.push(receipt),
    onFrameState: (state) => states.push(state),
    ...props,
  };
  const runtimeDiagnosticsRef = { current: createRuntimeDiagnostics() };
  const loop = createRenderLoop({
    audioSession: {
      getStatus: () => ({ isPlaying: sound.isPlaying, sourceSession: { phase: sound.phase } }),
      // The delta runs from the previous read, not from the previous frame. Two frames with one
      // read after them give 2/60 s, and a second read within the same frame gives 0.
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
    // Counted but not answered: another frame comes when the test calls `frames`.
    requestFrame: () => void askedFor++,
    props: allProps,
  });
  /** Runs display frames; answers how many of them were drawn. */
  async function frames(count: number, { freeRunning = true, isUnseen = false } = {}) {
    const before = drawings.length;
    for (let frame = 0; frame < count; frame++) {
      // The clock moves on before the loop runs, so the first frame sees 1/60 s and not zero.
      seconds += 1 / 60;
      loop.frame({
        scene,
        camera,
        elapsedSeconds: seconds,
        freeRunning,
        isUnseen,
        surfaceSize: { width: 64, height: 64 },
        canvasPixelRatio: 1,
      });
      // Lets promises and timers that are already due finish before the next frame, among them the
      // stubbed onSubmittedWorkDone. Without this pause the frames would run back to back and the
      // loop would get no word of finished work in between.
      await new Promise((resolve) => setTimeout(resolve));
    }
    return drawings.length - before;
  }
  return {
    loop,
    frames,
    /** How finely each frame was drawn. */
    drawings,
    /** How often the loop has asked its canvas for another callback. */
    countRequests: () => askedFor,
    sound,
    /** The analysis has ended, or begins anew: what it had heard no longer applies. */
    revokeSound(phase: AudioSourcePhase) {
      // Clears the source as well as the runtime's observations; with the old model still in
      // `latest`, the next frame could read it again.
      Object.assign(sound, { phase, isPlaying: false, latest: null });
      revokeRaymarchObservations(runtimeState);
    },
    receipts,
    states,
    applied,
    runtime,
    camera,
    controlsRef,
    props: allProps,
    // A function, because the loop may put a new object into the ref, as it does after a metrics
    // reset.
    diagnostics: () => runtimeDiagnosticsRef.current,
  };
}

/** A surface on which the first sound is already to be seen. */
export async function createPlayingSurface(props: Partial<RenderLoopProps> = {}) {
  const surface = createSurface(props);
  surface.sound.isPlaying = true;
  surface.sound.latest = heard(1);
  // Several frames rather than one, so that the first sound has been prepared and drawn before the
  // test begins to count.
  await surface.frames(8);
  return surface;
}
