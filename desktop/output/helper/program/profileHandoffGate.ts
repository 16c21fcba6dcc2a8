import type { PaintContext } from './paintContext';
import type { ProfileHandoffGate, SinkDeliveryState } from './sinkDeliveryState';

/** The first frames of another render profile are unsteady: this many are held back. */
const PROFILE_HANDOFF_WARMUP_PAINT_COUNT = 2;
/** Frames that were made for other reasons are held back too, but never this many. */
const PROFILE_HANDOFF_FALLBACK_SUPPRESSED_PAINT_COUNT = 3;
/** Why the stage renders after its output configuration has changed. */
export const PROFILE_HANDOFF_TARGET_RENDER_REQUEST_REASON = 'authoritative-output-config';

/** Whether one paint is held back, and how far the hand-off has come. */
interface ProfileHandoffDecision
  extends Omit<ProfileHandoffGate, 'sessionId' | 'armedAt'>,
    Pick<PaintContext, 'renderRequestReason'> {
  readonly shouldSuppress: boolean;
  readonly consumedWarmupPaint: boolean;
  /** The new profile's own frames don't come: this one is shown, and ends the hand-off. */
  readonly fallbackPublish?: true;
}

type GatedSink = Pick<SinkDeliveryState, 'profileHandoffGate' | 'sessionId' | 'renderCount'>;

export function armProfileHandoffGate(sink: GatedSink, reason = 'profile handoff'): ProfileHandoffGate {
  sink.profileHandoffGate = {
    sessionId: sink.sessionId,
    reason,
    armedRenderCount: sink.renderCount,
    remainingWarmupPaints: PROFILE_HANDOFF_WARMUP_PAINT_COUNT,
    maxSuppressedPaintCount: PROFILE_HANDOFF_FALLBACK_SUPPRESSED_PAINT_COUNT,
    suppressedPaintCount: 0,
    targetRenderRequestReason: PROFILE_HANDOFF_TARGET_RENDER_REQUEST_REASON,
    armedAt: Date.now(),
  };
  return sink.profileHandoffGate;
}

/** The gate's word on a paint that could be published; null when it has none. */
export function consumeProfileHandoffWarmupPaint(
  sink: GatedSink,
  { renderCount, renderRequestReason }: Pick<PaintContext, 'renderCount' | 'renderRequestReason'>,
): ProfileHandoffDecision | null {
  const gate = sink.profileHandoffGate;
  if (!gate) return null;
  if (gate.sessionId !== sink.sessionId) {
    sink.profileHandoffGate = null;
    return null;
  }
  if (!(renderCount > gate.armedRenderCount)) return null;

  const { sessionId: _session, armedAt: _armedAt, ...facts } = gate;
  const consumedWarmupPaint = !renderRequestReason || renderRequestReason === gate.targetRenderRequestReason;
  if (!consumedWarmupPaint && gate.suppressedPaintCount + 1 >= gate.maxSuppressedPaintCount) {
    sink.profileHandoffGate = null;
    return {
      ...facts,
      renderRequestReason,
      shouldSuppress: false,
      consumedWarmupPaint,
      fallbackPublish: true,
    };
  }
  const progress = {
    remainingWarmupPaints: gate.remainingWarmupPaints - Number(consumedWarmupPaint),
    suppressedPaintCount: gate.suppressedPaintCount + 1,
  };
  sink.profileHandoffGate = progress.remainingWarmupPaints > 0 ? { ...gate, ...progress } : null;
  return { ...facts, ...progress, renderRequestReason, shouldSuppress: true, consumedWarmupPaint };
}
