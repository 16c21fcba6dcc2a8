/*
 * Resets, advances and gives up the native output by writing to one state record that its creator
 * passes in. The record is changed in place and never replaced, so other holders of it stay up to
 * date. Watchdogs, paint cycle and tracking belong to callbacks, which a reset runs before it
 * writes the fresh values.
 */
import {
  captureSinkAggregateCounters,
  createSinkDeliveryState,
  type SinkDeliveryState,
  type SinkPhase,
} from './sinkDeliveryState';

const UNHEALTHY_ERROR = 'Native output became unhealthy.';

export type SinkLifecycle = ReturnType<typeof createSinkLifecycleRuntime>;

interface SinkLifecycleOptions {
  readonly nativeSinkState: SinkDeliveryState;
  /** "syphon" or "spout", for debug lines. */
  readonly nativeOutputSink: string | null;
  readonly clearNativeOutputWatchdogs: () => void;
  readonly resetPaintCycle: () => void;
  readonly clearNativeOutputStagePerfSnapshot: () => void;
  readonly resetSteadyStateTracking: () => void;
  readonly setNativeOutputError: (error: string) => void;
  readonly debugLog: (...values: readonly unknown[]) => void;
  readonly emitStatusChange: () => void;
}

/** Takes the sink's record from one surface to the next, through its phases, and gives the sink up when it has to. */
export function createSinkLifecycleRuntime({
  nativeSinkState: sink,
  nativeOutputSink,
  clearNativeOutputWatchdogs,
  resetPaintCycle,
  clearNativeOutputStagePerfSnapshot,
  resetSteadyStateTracking,
  setNativeOutputError,
  debugLog,
  emitStatusChange,
}: SinkLifecycleOptions) {
  const isAwaitingFirstProgramCompletion = () => !sink.hasCompletedProgram;

  return {
    /** Begins the record anew. A recovery that runs goes on, and a profile's hand-off ends by itself. */
    resetSinkDeliveryState({ preserveAggregateCounters = false } = {}) {
      // Captured before the callbacks below, which may zero some of these counters. Reason maps
      // are carried over as the same objects, not copied.
      const kept = preserveAggregateCounters ? captureSinkAggregateCounters(sink) : {};
      clearNativeOutputWatchdogs();
      resetPaintCycle();
      clearNativeOutputStagePerfSnapshot();
      resetSteadyStateTracking();
      // Read before the fresh record overwrites them. They are applied last, so they win over both
      // the fresh values and the kept counters; the recovery count therefore survives even a full
      // reset.
      const { isRecovering, surfaceRecoveryCount, profileHandoffGate } = sink;
      Object.assign(sink, createSinkDeliveryState(), kept, {
        isRecovering,
        surfaceRecoveryCount,
        profileHandoffGate,
      });
    },
    setSinkPhase(phase: SinkPhase, { emit = false } = {}) {
      // Setting the present phase again does nothing: no debug line and no status change, even
      // with emit.
      if (sink.phase === phase) return;
      sink.phase = phase;
      debugLog('sink phase', nativeOutputSink, phase, { sessionId: sink.sessionId });
      if (emit) emitStatusChange();
    },
    /** Whether the stage has rendered anything newer than was known. */
    markLatestSeenRenderedFrame() {
      // Written as a negation so that a NaN count also gives false. With 5 seen, a count of 6 is
      // recorded and gives true, and a second call then gives false.
      if (!(sink.renderCount > sink.latestSeenRenderCount)) return false;
      sink.latestSeenRenderCount = sink.renderCount;
      sink.latestSeenFrameSequence = sink.lastRenderedFrameSequence;
      return true;
    },
    markSinkUnhealthy(reason: string | null = null) {
      clearNativeOutputWatchdogs();
      Object.assign(sink, { ready: false, bootstrapped: false, unhealthy: true, painting: false });
      // A call without a reason keeps the one already recorded; the general text is used for the
      // error only and is not stored.
      sink.stallReason = reason ?? sink.stallReason;
      // Set directly rather than through the phase setter, so the status goes out on every call,
      // even when the sink was unhealthy before, and only after the error is set.
      sink.phase = 'unhealthy';
      setNativeOutputError(sink.stallReason ?? UNHEALTHY_ERROR);
      debugLog('sink unhealthy', nativeOutputSink, { reason, sessionId: sink.sessionId });
      emitStatusChange();
    },
    isAwaitingFirstProgramCompletion,
    // Holds only before the first program image and in these two phases, so a sink that is already
    // publishing is not taken back to a startup phase.
    canClaimStartupPaintPhase: () =>
      isAwaitingFirstProgramCompletion() && (sink.phase === 'url-loaded' || sink.phase === 'bootstrapped'),
  };
}
