/*
 * Builds the chain that brings the stage's pictures to the native output, along with the watching
 * and recovery around it. A paint handler, attached to the stage through the topology, works with
 * the publish state, the paint state, repainting and recovery. The stage and the sink state are
 * shared objects that the parts are given by reference. Several parts call others that are created
 * further down, so none of those callbacks may run before assembly has finished. The result merges
 * most parts into one flat object.
 */
import { notifyMirrorObserver, type OutputConfig, type OutputDisplayRecord, type OutputSink } from '#shared';
import type { OffscreenWindow } from '#shell';
import type { RunUnsafeOutputWork } from './life/helperUpdateWorkSafety';
import { createNativePaintStateRuntime, type NativePaintState } from './program/paintState';
import type { LiveStageStatus, ProgramDelivery } from './program/programDelivery';
import {
  createProgramPaintRuntime,
  type ProgramPaint,
  type ProgramPaintOptions,
} from './program/programPaint';
import type { SinkDeliveryState } from './program/sinkDeliveryState';
import { createSinkLifecycleRuntime, type SinkLifecycle } from './program/sinkLifecycle';
import { createSinkPublishStateRuntime } from './program/sinkPublishState';
import { createNativeStageSurfaceRuntime } from './surfaces/nativeStageSurface';
import {
  createNativeSurfaceLifecycleRuntime,
  type NativeSurfaceLifecycle,
} from './surfaces/nativeSurfaceLifecycle';
import {
  createNativeSurfaceTopologyRuntime,
  type NativeSurfaceTopologyOptions,
} from './surfaces/nativeSurfaceTopology';
import { createProgramPresentationDemandRuntime } from './surfaces/presentationDemand';
import type { StageSurfaceState } from './surfaces/stageSurfaceState';
import { createNativeDiagnosticsRuntime, type NativeDiagnosticsOptions } from './watch/nativeDiagnostics';
import { createNativeInvalidateRuntime, type NativeInvalidate } from './watch/nativeInvalidate';
import {
  createNativeRecoveryRuntime,
  type NativeOutputPatience,
  type NativeRecovery,
} from './watch/nativeRecovery';

/** What the native output needs of the rest of the helper. Everything is read at the moment of use. */
interface OutputNativeRuntimeOptions
  extends Pick<ProgramPaintOptions, 'submitFrame' | 'getPublishTarget'>,
    Pick<NativeDiagnosticsOptions, 'detailedDiagnosticsEnabled' | 'readStagePerfMetrics'>,
    Pick<
      NativeSurfaceTopologyOptions,
      'createWindow' | 'ensureProgramSession' | 'ensureActiveNativePublishTarget' | 'syncNativePublisher'
    > {
  /**
   * Mutable and shared: the same object must reach the parts that use it. `isStageLost` reads its
   * flags afresh on each call, and would miss later changes if it were given a copy.
   */
  readonly nativeSinkState: SinkDeliveryState;
  readonly stage: StageSurfaceState;
  readonly usingNativeOutput: boolean;
  readonly nativeOutputSink: OutputSink;
  readonly patience: NativeOutputPatience;
  readonly getConfig: () => Readonly<OutputConfig>;
  readonly getDisplays: () => readonly OutputDisplayRecord[];
  readonly isNativeOutputSinkEnabled: () => boolean;
  readonly isProgramOutputConfigured: () => boolean;
  readonly shouldUseAuthoritativeRenderHost: () => boolean;
  readonly isRuntimeActive: () => boolean;
  /** What the stage says of the present session; null while it has said nothing. */
  readonly getCurrentStageStatus: () => LiveStageStatus | null;
  /**
   * Widens the time in which publishes are expected: while going live they are awaited even though
   * the stage does not yet report itself live.
   */
  readonly isGoingLive: () => boolean;
  readonly hasProgramSession: () => boolean;
  readonly deactivateNativePublishTarget: () => void;
  readonly disposeProgramSession: () => Promise<unknown>;
  /**
   * The runtime answers this through the stage lead, which it builds after the native output, so
   * it must not be called during this assembly.
   */
  readonly clearCoordinatorSink: () => void;
  readonly programDelivery: ProgramDelivery;
  readonly getStageUrl: () => string | null;
  /**
   * The runtime passes a function that ignores the window and just records the profile's resolved
   * rate in the sink state.
   */
  readonly syncOsrWindowFrameRate: (window: OffscreenWindow) => unknown;
  readonly syncNativeOutputState: () => Promise<unknown>;
  readonly runUnsafeOutputWork: RunUnsafeOutputWork;
  readonly getNativeOutputError: () => string | null;
  readonly setNativeOutputError: (error: string | null) => void;
  readonly emitStatusChange: () => unknown;
  readonly debugLog: (...values: readonly unknown[]) => void;
}

/**
 * The native output, from the stage's window to the program session. Its parts know each other by operations alone;
 * where they form a circle, the later one is looked up when it is called.
 */
export function assembleOutputNativeRuntime(inputs: OutputNativeRuntimeOptions) {
  const { stage, nativeSinkState } = inputs;
  // A shallow copy: `stage` and `nativeSinkState` remain the very objects of the caller. The two
  // wrapped observers must come after the spread, or the bare ones would win.
  const options = {
    ...inputs,
    // Nobody who only watches may interrupt a frame.
    emitStatusChange: () => notifyMirrorObserver(inputs.emitStatusChange),
    debugLog: (...values: readonly unknown[]) => notifyMirrorObserver(inputs.debugLog, ...values),
  };

  // Comes first because later parts take its functions directly, at the moment of their own
  // creation.
  const diagnostics = createNativeDiagnosticsRuntime(options);
  const { pushNativeOutputTrace } = diagnostics;

  // Demand for pictures drives the steady-state watchdog: it is scheduled when demand arises and
  // cleared when demand ends, so that an output nobody asks for is not watched for missing
  // publishes. The handler reaches `recovery`, which does not exist yet, so demand must not change
  // during creation.
  const demand = createProgramPresentationDemandRuntime({
    isOutputRequested: inputs.isProgramOutputConfigured,
    // Without a render host the optional call gives undefined, which is turned into null here.
    getWindow: () => stage.renderHost?.getWindow() ?? null,
    onDemandChanged(isDemanded) {
      if (isDemanded) recovery.scheduleSteadyStatePublishWatchdog('presentation requested');
      else recovery.clearSteadyStateWatchdog();
    },
  });

  const publishState = createSinkPublishStateRuntime({
    nativeSinkState,
    // No target gives null. An id of 0 would stay 0, since `??` replaces just null and undefined.
    getCurrentPublishTargetId: () => inputs.getPublishTarget()?.id ?? null,
  });
  // The written types on this and several later constants let TypeScript check the circle between
  // them without having to infer one from the other.
  const lifecycle: SinkLifecycle = createSinkLifecycleRuntime({
    ...options,
    // This and the next two arrows look up constants that are declared further down. Passing the
    // methods directly would fail, because those constants have no value yet.
    clearNativeOutputWatchdogs: () => recovery.clearNativeOutputWatchdogs(),
    resetPaintCycle: () => paintState.resetPaintCycle(),
    resetSteadyStateTracking: () => repaint.resetSteadyStateTracking(),
    clearNativeOutputStagePerfSnapshot: diagnostics.clearNativeOutputStagePerfSnapshot,
  });
  // `lifecycle` exists by now, so its method is passed directly, while the way back from the
  // lifecycle to this paint state goes through an arrow.
  const paintState: NativePaintState = createNativePaintStateRuntime({
    nativeSinkState,
    publishState,
    setSinkPhase: lifecycle.setSinkPhase,
    // A completed program ends the startup watch by way of recovery, which is built later.
    endStartupWatch: () => recovery.noteProgramCompletion(),
    refreshStagePerfSnapshot: diagnostics.refreshNativeOutputStagePerfSnapshot,
  });

  const surface = createNativeStageSurfaceRuntime(options);
  const surfaces: NativeSurfaceLifecycle = createNativeSurfaceLifecycleRuntime({
    ...options,
    // Surfaces and recovery hold each other: recovery is given the surfaces to work with, and the
    // surfaces can call off a recovery that is under way.
    abandonActiveRecovery: () => recovery.abandonActiveRecovery(),
    resetSinkDeliveryState: lifecycle.resetSinkDeliveryState,
  });

  const repaint: NativeInvalidate = createNativeInvalidateRuntime({
    ...options,
    surface,
    paintState,
    lifecycle,
    pushNativeOutputTrace,
  });
  // Silence counts as live: with a status of null the chain gives undefined, the fallback makes it
  // 'live', and the result is true. A status that names another phase gives false. Changing the
  // fallback would stop steady publishes from being expected before the stage has spoken, unless
  // the output is going live.
  const isStageLive = () => (inputs.getCurrentStageStatus()?.canonicalLive.phase ?? 'live') === 'live';
  const recovery: NativeRecovery = createNativeRecoveryRuntime({
    ...options,
    surface,
    surfaces,
    repaint,
    pushNativeOutputTrace,
    markSinkUnhealthy: lifecycle.markSinkUnhealthy,
    isStageLive,
    // Demand is required in every case. With demand, a stage in another phase still counts while
    // going live is pending; without demand the answer is false and the stage is not asked.
    shouldExpectSteadyStatePublishes: () => demand.isRequested() && (isStageLive() || inputs.isGoingLive()),
  });

  const paint: ProgramPaint = createProgramPaintRuntime({
    ...options,
    // Read on each call, so that the paint code follows the stage when its window is replaced.
    getStageWindow: () => stage.window,
    publishState,
    paintState,
    repaint,
    recovery,
    pushNativeOutputTrace,
  });
  // Built last, since it takes finished parts directly, among them the handler that `paint`
  // supplies. Moving it up would read constants before they have a value.
  const topology = createNativeSurfaceTopologyRuntime({
    ...options,
    getDirectDisplayConfig: () => inputs.getConfig().directDisplay,
    attachProgramPaintHandler: paint.attachProgramPaintHandler,
    onStageDocumentLoaded: demand.stageLoaded,
    surfaces,
    lifecycle,
    recovery,
    repaint,
    diagnostics,
  });

  // Where two spreads share a name, the later one wins, so the order matters when a part gains a
  // member. Demand is kept under a name of its own, and of `paint` just its disposal is passed on.
  return {
    ...diagnostics,
    ...publishState,
    ...lifecycle,
    ...surface,
    ...surfaces,
    ...repaint,
    ...recovery,
    ...topology,
    presentationDemand: demand,
    /** The stage has died, was given up, or shows nothing new however often it is asked. */
    isStageLost: () =>
      stage.renderHostFailure !== null ||
      nativeSinkState.unhealthy ||
      nativeSinkState.steadyStateRecoveryStage !== 'none',
    /** Settles when the frame under way has been given back. */
    disposeProgramPaint: paint.dispose,
  };
}

/**
 * Derived from the return value, so a member added to a spread part appears here too, and also in
 * the configuration step, which spreads this whole object into its options.
 */
export type OutputNativeRuntime = ReturnType<typeof assembleOutputNativeRuntime>;
