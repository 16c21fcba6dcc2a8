/*
 * Ties a feature source, the raymarch runtime and the post-processing together behind one object
 * with the steps of a frame. Models flow in by subscription and wait in the runtime state until a
 * tick uses them, while the render loop calls the other steps. Results are passed on by the loop:
 * applyControls tells whether the picture changed, tick tells whether it woke from idle, and
 * configureOutput takes such news before renderPipeline draws. The closure itself keeps only the
 * controls version, the cache of applied controls and the disposed flag.
 */
import type { BufferGeometry, Camera, Renderer, Scene } from 'three/webgpu';
import {
  type AudioFeatureBasis,
  type CompleteAudioFeatureModel,
  hasFeatureFrameRenderAuthority,
  type RendererFeatureFrame,
  SIMULATION_DEFAULTS,
  type VolumeShape,
} from '#engine';
import type { OutputMode } from '#shared';
import { applyOutputTopology } from '../post/outputTopology';
import type { PostNodes, PostPipeline } from '../post/postNodes';
import {
  advanceTemporalHistoryBlend,
  cutTemporalHistoryForContent,
  finalizeVisualIdle,
  resumeFromVisualIdle,
} from '../post/temporalHistory';
import {
  type AppliedControls,
  applyRendererControls,
  type ControlApplication,
  type SurfaceOutput,
} from './controlApplication';
import type { FeatureSource } from './featureSource';
import { prepareRaymarchTables } from './presentationPreparation';
import type { PresentationPrepareResult, PresentationRequest } from './presentationRecords';
import { createRaymarchMethod, type RaymarchMethod } from './raymarchMethod';
import type { RaymarchRuntimeState } from './raymarchRuntimeState';
import type { SourceActivity } from './raymarchTick';
import { applySceneSnapshot, type SceneMotionControls, updateSceneMotion } from './sceneMotion';
import type { SceneMotionSnapshot } from './sceneMotionState';
import { resolveTemporalHistoryPolicy } from './temporalHistoryPolicy';

interface TickOutcome {
  /** Nothing that sounds is on the screen any more. */
  readonly terminalVisualIdle: boolean;
  /**
   * Sound is back after an idle picture had been finalized; the loop hands this on to
   * configureOutput.
   */
  readonly resumedFromVisualIdle: boolean;
  /**
   * What finalizeVisualIdle returned; present only when the picture is idle.
   */
  readonly markedTemporalBypass?: boolean;
}

/** The controls in force, and whether they are news since the last frame. */
export type ControlsOutcome = AppliedControls & {
  /**
   * True whenever the controls were applied anew, even if every value came out the same.
   */
  readonly controlsChanged: boolean;
  /** False for what only concerns the interface: the picture may stay as it is. */
  readonly pictureChanged: boolean;
};

/**
 * The one thing through which a render loop plays the visualizer: it owns the volume's runtime, feeds it with
 * sound, and offers the steps of a frame in the order in which a loop needs them.
 */
export interface RaymarchInstrument {
  readonly method: 'raymarch';
  readonly runtime: RaymarchMethod;
  readonly runtimeState: RaymarchRuntimeState;
  readonly points: RaymarchRuntimeState['points'];
  readonly controlsVersion: number;
  invalidateControls(): void;
  /**
   * The instrument supplies the state itself. A missing surfaceOutputMode counts as null and a
   * missing bloomAffordable as true.
   */
  applyControls(
    request: Omit<ControlApplication, 'state' | 'surfaceOutputMode' | 'bloomAffordable'> &
      Partial<Pick<ControlApplication, 'surfaceOutputMode' | 'bloomAffordable'>>,
  ): ControlsOutcome;
  prepareTables(basis: AudioFeatureBasis): void;
  prepare(
    request: Omit<PresentationRequest, 'featureFrame'> & {
      readonly featureModel: CompleteAudioFeatureModel | null;
    },
  ): PresentationPrepareResult;
  tick(frame: {
    readonly renderer: Renderer;
    readonly featureFrame: RendererFeatureFrame | null;
    readonly time: number;
    readonly deltaTime: number;
    readonly postNodes: PostNodes | null | undefined;
  }): TickOutcome;
  failClosed(frame: {
    readonly status: SourceActivity | null;
    readonly time: number;
    readonly deltaTime: number;
    readonly controls: SceneMotionControls;
  }): void;
  move(frame: {
    readonly controls: SceneMotionControls;
    readonly deltaTime: number;
    readonly featureFrame: RendererFeatureFrame | null;
    /**
     * When given, it is applied as it is, and controls, deltaTime and featureFrame are ignored.
     */
    readonly sceneSnapshot?: SceneMotionSnapshot | null;
  }): SceneMotionSnapshot | null;
  shouldBypassTemporalHistory(frame: {
    readonly featureFrame: RendererFeatureFrame | null;
    readonly sceneSnapshot: SceneMotionSnapshot | null;
    readonly traaRequested: boolean;
  }): boolean;
  configureOutput(output: {
    readonly pipeline: PostPipeline;
    readonly postNodes: PostNodes | null | undefined;
    readonly outputMode: OutputMode;
    readonly smaaEnabled: boolean;
    readonly temporalHistoryEnabled: boolean;
    readonly contentChanged?: boolean;
    readonly resumedFromVisualIdle?: boolean;
  }): void;
  renderPipeline(output: {
    readonly renderer: Renderer;
    readonly pipeline: PostPipeline;
    readonly postNodes: PostNodes | null | undefined;
  }): void;
  renderScene(output: { readonly renderer: Renderer; readonly scene: Scene; readonly camera: Camera }): void;
  draw<Result>(drawing: { readonly renderer: Renderer; readonly draw: () => Result }): Result;
  dispose(): void;
}

interface RaymarchInstrumentOptions {
  readonly geometry: BufferGeometry;
  readonly source: FeatureSource | null;
  readonly volumeShape?: VolumeShape;
  readonly radius?: number;
  readonly useWebGL?: boolean;
  readonly onObservationsRevoked?: (() => void) | null;
}

/**
 * The first four fields are the conditions under which the applied controls still hold; a
 * difference in one of them makes applyControls work again.
 */
interface ControlCache {
  readonly version: number;
  readonly postNodes: SurfaceOutput['postNodesRef']['current'];
  readonly surfaceOutputMode: OutputMode | null;
  readonly bloomAffordable: boolean;
  readonly applied: AppliedControls;
  /** What of them can be seen. */
  readonly picture: string;
}

/**
 * Earlier passes may have left a target or several outputs set on the renderer. Both are cleared,
 * or the final image would land in that target instead of on the canvas.
 */
function bindCanvas(renderer: Renderer): void {
  renderer.setRenderTarget(null);
  renderer.setMRT(null);
}

export function createRaymarchInstrument({
  geometry,
  source,
  volumeShape = SIMULATION_DEFAULTS.volumeShape,
  radius = SIMULATION_DEFAULTS.radius,
  useWebGL = false,
  onObservationsRevoked = null,
}: RaymarchInstrumentOptions): RaymarchInstrument {
  const runtime = createRaymarchMethod();
  const runtimeState = runtime.setup({
    tesselGeometry: geometry,
    parameters: { radius, volumeShape },
    useWebGL,
  });
  // Declared outside the try, so that the catch can end a subscription that was made before
  // something failed.
  let unsubscribe: (() => void) | null = null;
  try {
    // Checked only after setup, so the catch below also frees the runtime when the source is
    // missing.
    if (!source) throw new TypeError('A raymarch instrument requires a feature source');
    unsubscribe = source.subscribeObservations(
      (model) => runtime.enqueueObservation({ runtimeState, model }),
      (error) => runtime.invalidatePresentation({ runtimeState, error }),
      () => {
        // The runtime is cleared first, so the callback already finds the volume hidden and the
        // history gone.
        runtime.revokeObservations({ runtimeState });
        onObservationsRevoked?.();
      },
    );
    // A model that came before the subscription would otherwise be missed. If the subscription has
    // already delivered it, the runtime refuses the repeated frame id.
    const latest = source.readLatestFeatureModel();
    if (latest) runtime.enqueueObservation({ runtimeState, model: latest });
  } catch (error) {
    unsubscribe?.();
    runtime.dispose(runtimeState);
    throw error;
  }

  let controlsVersion = 0;
  let cache: ControlCache | null = null;
  let disposed = false;

  return {
    method: 'raymarch',
    runtime,
    runtimeState,
    points: runtimeState.points,
    // A getter, because a plain property would stay at the 0 it was created with.
    get controlsVersion() {
      return controlsVersion;
    },
    invalidateControls() {
      controlsVersion += 1;
    },
    applyControls({ surfaceOutputMode = null, bloomAffordable = true, ...request }) {
      const { postNodesRef } = request.output;
      // The control values themselves aren't compared. A changed value takes effect only after
      // invalidateControls has raised the version, or when the nodes, output mode or bloom
      // allowance differ.
      const isCurrent =
        cache !== null &&
        cache.version === controlsVersion &&
        cache.postNodes === postNodesRef.current &&
        cache.surfaceOutputMode === surfaceOutputMode &&
        cache.bloomAffordable === bloomAffordable;
      if (isCurrent) return { ...cache!.applied, controlsChanged: false, pictureChanged: false };
      const applied = applyRendererControls({
        ...request,
        state: runtimeState,
        surfaceOutputMode,
        bloomAffordable,
      });
      // Applying may have created the pipeline, so its nodes are read only now.
      const postNodes = postNodesRef.current;
      // What is under shared doesn't count as visible, so a change there alone gives
      // controlsChanged true and pictureChanged false.
      const { shared: _, ...visible } = applied;
      // Compared as text, since applying yields new objects even for equal values.
      const picture = JSON.stringify(visible);
      // Must be worked out before the cache is replaced. On the first call cache is null, the left
      // side is already true, and cache.postNodes isn't reached. New nodes count as a changed
      // picture even with equal values.
      const pictureChanged = cache?.picture !== picture || cache.postNodes !== postNodes;
      // Keeps the nodes as they are after applying. With those from before, a pipeline created
      // just now would make the next call apply everything again.
      cache = {
        version: controlsVersion,
        postNodes,
        surfaceOutputMode,
        bloomAffordable,
        applied,
        picture,
      };
      return { ...applied, controlsChanged: true, pictureChanged };
    },
    prepareTables: (basis) => prepareRaymarchTables(runtimeState, basis),
    prepare: ({ featureModel, ...request }) =>
      runtime.prepare({ ...request, runtimeState, featureFrame: featureModel }),
    tick({ postNodes, ...frame }) {
      runtime.tick({ ...frame, runtimeState });
      // The tick runs in either case; authority only decides the outcome. The idle mark is read
      // here but not cleared, which is left to the output step.
      if (hasFeatureFrameRenderAuthority(frame.featureFrame)) {
        return { terminalVisualIdle: false, resumedFromVisualIdle: postNodes?.visualIdleFinalized === true };
      }
      return {
        terminalVisualIdle: true,
        resumedFromVisualIdle: false,
        markedTemporalBypass: finalizeVisualIdle(postNodes),
      };
    },
    failClosed({ controls, ...frame }) {
      runtime.failClosed({ ...frame, runtimeState });
      // The null frame lets the scene move on without sound.
      updateSceneMotion(runtimeState, controls, frame.deltaTime, null);
    },
    move: ({ controls, deltaTime, featureFrame, sceneSnapshot = null }) =>
      sceneSnapshot
        ? applySceneSnapshot(runtimeState, sceneSnapshot)
        : updateSceneMotion(runtimeState, controls, deltaTime, featureFrame),
    shouldBypassTemporalHistory: (frame) =>
      resolveTemporalHistoryPolicy({ ...frame, visualizationMethod: 'raymarch' }).shouldBypassHistory,
    configureOutput({ pipeline, postNodes, contentChanged, resumedFromVisualIdle, ...topology }) {
      // The history is cut or resumed before the topology is applied, so that the new output
      // doesn't start from a picture that no longer holds.
      if (contentChanged) cutTemporalHistoryForContent(postNodes);
      if (resumedFromVisualIdle) resumeFromVisualIdle(postNodes);
      applyOutputTopology(pipeline, postNodes, topology);
    },
    renderPipeline({ renderer, pipeline, postNodes }) {
      bindCanvas(renderer);
      pipeline.render();
      // Advanced after drawing, so this frame still uses the blend that the previous one left
      // behind.
      advanceTemporalHistoryBlend(postNodes);
    },
    renderScene({ renderer, scene, camera }) {
      bindCanvas(renderer);
      renderer.render(scene, camera);
    },
    draw: (drawing) => runtime.draw(drawing),
    dispose() {
      // Later calls do nothing. The subscription ends before the runtime goes, so that no model is
      // delivered to a disposed state.
      if (disposed) return;
      disposed = true;
      unsubscribe?.();
      runtime.dispose(runtimeState);
    },
  };
}
