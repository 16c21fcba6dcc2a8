/*
 * Turns rendered frames, paint outcomes and stalls into paint requests for the stage window, and
 * keeps the bookkeeping for them in the shared sink state. Startup requests go straight to
 * requestPaint and invalidate at once. Steady-state input passes through the step functions of
 * steadyState, and take carries out a step that requests a paint, with the invalidate put off by 8
 * ms. The target in the sink tells which render is awaited, while the pending paint context tells
 * which request a coming paint may answer. A paint outcome can then clear the target or leave it
 * waiting for a texture.
 */
import type { PaintContext } from '../program/paintContext';
import type { NativePaintState, RequestedPaintContext } from '../program/paintState';
import { incrementReasonCounter } from '../program/reasonCounter';
import type { RequestedPaintOutcome } from '../program/requestedPaintOutcomes';
import type {
  RequestedPaintCategory,
  SinkDeliveryState,
  SteadyStateTarget,
} from '../program/sinkDeliveryState';
import type { SinkLifecycle } from '../program/sinkLifecycle';
import type { NativeStageSurface } from '../surfaces/nativeStageSurface';
import type { PushNativeOutputTrace } from './nativeDiagnostics';
import {
  answersRequest,
  followPaint,
  followRenderedFrame,
  followStall,
  isUnwelcomePaint,
  type RenderedFrame,
  type SteadyStateStep,
} from './steadyState';

/** A window that paints by itself gets this long to bring a frame before it is asked to. */
const DEFAULT_STEADY_STATE_REPAINT_DELAY_MS = 8;
/** An invalidate that comes this long after one without a paint is a sign of trouble. */
const STALE_INVALIDATE_THRESHOLD_MS = 100;

interface NativeInvalidateOptions {
  readonly nativeSinkState: SinkDeliveryState;
  readonly usingNativeOutput: boolean;
  readonly isRuntimeActive: () => boolean;
  readonly surface: Pick<
    NativeStageSurface,
    'getActiveNativeOutputStageWindowGeneration' | 'maybeStartSinkPainting' | 'forceSinkInvalidate'
  >;
  readonly paintState: Pick<
    NativePaintState,
    | 'setPendingRequestedPaintContext'
    | 'clearPendingRequestedPaintContext'
    | 'getPendingRequestedPaintContext'
  >;
  readonly lifecycle: Pick<SinkLifecycle, 'canClaimStartupPaintPhase' | 'setSinkPhase'>;
  readonly pushNativeOutputTrace: PushNativeOutputTrace;
  readonly debugLog: (...values: readonly unknown[]) => void;
}

export type NativeInvalidate = ReturnType<typeof createNativeInvalidateRuntime>;

/** Whether the stage window paints now, and whether it was told to paint once more. */
interface RepaintResult {
  readonly started: boolean;
  /**
   * False for a steady-state request, even if its deferred invalidate succeeds later.
   */
  readonly invalidated: boolean;
}

interface TakeOptions {
  /** A window that paints anyway needs no request, only patience. */
  readonly passiveWhenPainting: boolean;
  readonly expectedGeneration?: number | null;
}

/**
 * Asks the stage window to paint: at the start until the first program image is there, later whenever a render
 * doesn't reach the outputs by itself. It never publishes anything.
 */
export function createNativeInvalidateRuntime({
  nativeSinkState: sink,
  usingNativeOutput,
  isRuntimeActive,
  surface,
  paintState,
  lifecycle,
  pushNativeOutputTrace,
  debugLog,
}: NativeInvalidateOptions) {
  // The one timer for a steady-state invalidate, shared by all requests, so that a newer request
  // replaces an older one's.
  let deferred: ReturnType<typeof setTimeout> | undefined;

  const trace = (event: string, details: Readonly<Record<string, unknown>>) =>
    pushNativeOutputTrace(event, { steadyStateTarget: sink.steadyStateTarget, ...details });

  const describePending = () => ({
    pendingRequestedPaintCategory: sink.pendingRequestedPaintCategory,
    pendingRequestedPaintReason: sink.pendingRequestedPaintReason,
    pendingRequestedPaintRenderCount: sink.pendingRequestedPaintRenderCount,
    pendingRequestedPaintFrameSequence: sink.pendingRequestedPaintFrameSequence,
  });

  // Null stands for whichever window is active; a number guards against acting on a window that
  // has since been replaced.
  const isWindow = (expectedGeneration: number | null) =>
    expectedGeneration === null ||
    expectedGeneration === surface.getActiveNativeOutputStageWindowGeneration();

  // Steady-state work needs a healthy, bootstrapped sink that has completed a program image. Left
  // out, the session id defaults to the current one and so matches; an explicit null matches only
  // a sink without a session.
  const isSteady = (expectedGeneration: number | null = null, expectedSessionId = sink.sessionId) =>
    usingNativeOutput &&
    isRuntimeActive() &&
    sink.bootstrapped &&
    sink.hasCompletedProgram &&
    !sink.unhealthy &&
    !sink.isRecovering &&
    isWindow(expectedGeneration) &&
    sink.sessionId === expectedSessionId;

  function setTarget(target: SteadyStateTarget | null) {
    sink.steadyStateTarget = target;
    // Once the target is gone or waits for a texture, the invalidate meant for it must not fire
    // any more.
    if (target?.state !== 'requested') clearTimeout(deferred);
  }

  function invalidate(expectedGeneration: number | null): boolean {
    if (!surface.forceSinkInvalidate(expectedGeneration)) {
      // A refused invalidate brings no paint of its own; a context left behind could be matched to
      // an unrelated later one.
      paintState.clearPendingRequestedPaintContext();
      return false;
    }
    const now = Date.now();
    sink.repaintInvalidateCount += 1;
    // With an earlier invalidate at 1000 still recorded, one at 1100 counts as stale and one at
    // 1099 doesn't; after null there is nothing to measure against.
    if (sink.lastInvalidateAt !== null && now - sink.lastInvalidateAt >= STALE_INVALIDATE_THRESHOLD_MS) {
      sink.staleInvalidateCount += 1;
    }
    sink.lastInvalidateAt = now;
    return true;
  }

  /** The window most often paints by itself meanwhile; then nothing is left to do. */
  function deferInvalidate(reason: string, frame: RenderedFrame, expectedGeneration: number | null) {
    clearTimeout(deferred);
    deferred = setTimeout(() => {
      // The context is looked up when the timer fires: in those 8 ms a paint may have consumed it,
      // or another request replaced it.
      const pending = paintState.getPendingRequestedPaintContext();
      const details = { reason, renderCount: frame.renderCount, frameSequence: frame.frameSequence };
      // For example, a timer set for render 5 does nothing once render 6 is pending or a startup
      // request has taken its place.
      if (pending?.category !== 'steady-state' || pending.renderCount !== frame.renderCount) {
        trace('steady-state-repaint-invalidate-skipped', { ...details, ...describePending() });
        return;
      }
      const invalidated = invalidate(expectedGeneration);
      trace('steady-state-repaint-invalidate-flushed', { ...details, invalidated });
    }, DEFAULT_STEADY_STATE_REPAINT_DELAY_MS);
  }

  function expectPaint(category: RequestedPaintCategory, reason: string, frame: RenderedFrame) {
    const { renderCount, frameSequence } = frame;
    paintState.setPendingRequestedPaintContext({
      category,
      reason,
      renderCount,
      frameSequence,
      requestedAt: Date.now(),
    });
  }

  function requestPaint(
    category: RequestedPaintCategory,
    reason: string,
    frame: RenderedFrame,
    expectedGeneration: number | null,
  ): RepaintResult {
    // A refusal here comes before anything is recorded: no pending context, no counter and no
    // trace.
    if (!usingNativeOutput || sink.unhealthy || sink.isRecovering || !isWindow(expectedGeneration)) {
      return { started: false, invalidated: false };
    }
    const steadyState = category === 'steady-state';
    const started = surface.maybeStartSinkPainting(expectedGeneration);
    // Recorded before the invalidate, because a refused invalidate clears the pending context; in
    // the other order the refused request would stay pending.
    expectPaint(category, reason, frame);
    if (steadyState) deferInvalidate(reason, frame, expectedGeneration);
    const invalidated = !steadyState && invalidate(expectedGeneration);

    incrementReasonCounter(sink.repaintReasonCounts, reason);
    sink.repaintRequestCount += 1;
    sink.repaintStartedCount += Number(started);
    sink.lastRepaintRequestedAt = Date.now();
    sink.lastRepaintReason = reason;
    trace('native-repaint-requested', {
      reason,
      started,
      invalidated,
      deferredInvalidate: steadyState,
      renderCount: sink.renderCount,
      programCompletedCount: sink.programCompletedCount,
      steadyState,
      steadyStateRenderCount: steadyState ? frame.renderCount : null,
      steadyStateFrameSequence: steadyState ? frame.frameSequence : null,
      ...describePending(),
    });
    // For a steady-state request invalidated is false at this point, so it gets in here only when
    // the window started.
    if (started || invalidated) {
      if (lifecycle.canClaimStartupPaintPhase()) lifecycle.setSinkPhase('painting-started', { emit: true });
      debugLog('native output repaint requested', {
        reason,
        started,
        invalidated,
        sessionId: sink.sessionId,
      });
    }
    return { started, invalidated };
  }

  // Leaves the window alone for now and arms just the pending context and the timer; the repaint
  // counters stay untouched unless the timer has to invalidate.
  function armWithoutRepaint(reason: string, frame: RenderedFrame, expectedGeneration: number | null) {
    expectPaint('steady-state', reason, frame);
    deferInvalidate(reason, frame, expectedGeneration);
    trace('steady-state-target-armed-without-native-repaint', { reason, ...describePending() });
    return true;
  }

  /** Does what a step asks for. True when a paint is on its way. */
  function take(
    step: SteadyStateStep | null,
    reason: string,
    { passiveWhenPainting, expectedGeneration = null }: TakeOptions,
  ): boolean {
    if (step?.type === 'suppress') noteSuppressedSteadyStateRepaint(step.reason);
    if (step?.type !== 'request') return false;
    // Kept for putting back if the request fails, and for telling whether it overtakes a target
    // that waited for a texture.
    const previousTarget = sink.steadyStateTarget;
    const { renderCount, frameSequence } = step.frame;
    // Set before the request, so that the events traced meanwhile carry the new target.
    setTarget({ renderCount, frameSequence, state: 'requested' });
    const expected =
      passiveWhenPainting && sink.painting
        ? armWithoutRepaint(reason, step.frame, expectedGeneration)
        : requestPaint('steady-state', reason, step.frame, expectedGeneration).started;
    if (!expected) {
      // Putting the former target back also stops the invalidate timer, unless that target was
      // itself in the requested state.
      setTarget(previousTarget);
      return false;
    }
    const superseded = previousTarget?.state === 'awaiting_texture';
    trace(superseded ? 'steady-state-target-superseded' : 'steady-state-target-requested', {
      reason,
      previousTarget,
      latestSeenRenderCount: sink.latestSeenRenderCount,
      latestSeenFrameSequence: sink.latestSeenFrameSequence,
      requestedTarget: sink.steadyStateTarget,
    });
    return true;
  }

  function noteSuppressedSteadyStateRepaint(reason: string) {
    sink.suppressedRepaintRequestCount += 1;
    sink.lastSuppressedRepaintReason = reason;
    incrementReasonCounter(sink.suppressedRepaintReasonCounts, reason);
    trace('steady-state-repaint-suppressed', {
      reason,
      latestSeenRenderCount: sink.latestSeenRenderCount,
      lastServedRenderCount: sink.lastServedRenderCount,
    });
  }

  return {
    /** A paint of whatever the stage shows now. */
    requestNativeOutputRepaint: (
      reason: string,
      { expectedWindowGeneration = null }: { readonly expectedWindowGeneration?: number | null } = {},
    ): RepaintResult =>
      requestPaint(
        'startup',
        reason,
        { renderCount: sink.renderCount, frameSequence: sink.lastRenderedFrameSequence },
        expectedWindowGeneration,
      ),

    handleSteadyStateRenderedFrame(renderCount: number, frameSequence: number | null): void {
      if (!isSteady()) return;
      const step = followRenderedFrame(sink, { renderCount, frameSequence });
      // If the step asks for a paint, a window that is painting gets 8 ms to show the render by
      // itself, and one that isn't is asked to start.
      take(step, 'rendered ack', { passiveWhenPainting: true });
    },

    handleSteadyStatePaintOutcome(
      paint: Pick<PaintContext, 'renderCount' | 'frameSequence' | 'textureState'> & {
        readonly requestedPaintOutcome: RequestedPaintOutcome | null;
        readonly wasRequestedSteadyStatePaint: boolean;
      },
    ): void {
      // The step is worked out from the sink as it was before this paint, so the flag below may
      // change only afterwards.
      const step = followPaint(sink, paint);
      sink.paintedSinceAwaitingTexture = step?.type !== 'await-texture';
      if (!step) return;
      const previousTarget = sink.steadyStateTarget;
      if (step.type === 'await-texture') {
        // A paint without a sequence number takes that of the target it follows: null with a
        // target at 42 gives 42, while 0 is kept.
        const frameSequence = paint.frameSequence ?? previousTarget?.frameSequence ?? null;
        setTarget({ renderCount: paint.renderCount, frameSequence, state: 'awaiting_texture' });
        trace('steady-state-target-awaiting-texture', { ...paint });
        return;
      }
      // A late paint can't turn this back: after render 7 was served, one of render 5 leaves it at
      // 7.
      sink.lastServedRenderCount = Math.max(sink.lastServedRenderCount, paint.renderCount);
      setTarget(null);
      trace(previousTarget ? 'steady-state-target-satisfied' : 'steady-state-unsolicited-paint-served', {
        ...paint,
        previousTarget,
        lastServedRenderCount: sink.lastServedRenderCount,
      });
    },

    /** Asks again after a stall. False when there is nothing newer to show, or nobody to ask. */
    requestSteadyStateRecoveryRetry({
      reason,
      expectedWindowGeneration,
      expectedSessionId,
    }: {
      readonly reason: string;
      readonly expectedWindowGeneration: number | null;
      /**
       * Compared as it is, so null doesn't mean any session, unlike a null window generation.
       */
      readonly expectedSessionId: string | null;
    }): boolean {
      if (!isSteady(expectedWindowGeneration, expectedSessionId)) return false;
      if (sink.steadyStateTarget?.state === 'requested') {
        trace('steady-state-recovery-retry-requested', { reason });
      }
      // After a stall patience is no use, so even a painting window goes through
      // maybeStartSinkPainting; if that declines, the result is false and the caller can turn to a
      // stronger remedy.
      return take(followStall(sink), reason, {
        passiveWhenPainting: false,
        expectedGeneration: expectedWindowGeneration,
      });
    },

    shouldConsumePendingRequestedPaintContext: (
      pending: RequestedPaintContext | null,
      paint: Pick<PaintContext, 'renderCount' | 'textureState'>,
    ) => answersRequest(sink, pending, paint),

    shouldDropUnsolicitedSteadyStatePaint: (
      pending: RequestedPaintContext | null,
      paint: Pick<PaintContext, 'renderCount' | 'textureState'>,
    ) => isUnwelcomePaint(sink, pending, paint),

    /** Another stage session, or another surface: its renders are counted anew. */
    resetSteadyStateTracking(): void {
      const previousTarget = sink.steadyStateTarget;
      sink.suppressedRepaintRequestCount = 0;
      sink.lastSuppressedRepaintReason = null;
      sink.latestSeenRenderCount = 0;
      sink.latestSeenFrameSequence = null;
      // Otherwise Math.max would hold a count of 500 from the former session against the first
      // renders of the new one.
      sink.lastServedRenderCount = 0;
      // This also stops a deferred invalidate that was meant for the former session.
      setTarget(null);
      paintState.clearPendingRequestedPaintContext();
      pushNativeOutputTrace('steady-state-target-reset', { previousTarget });
    },
  };
}
