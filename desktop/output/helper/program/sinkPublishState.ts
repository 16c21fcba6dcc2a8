import type { PaintContext } from './paintContext';
import type { SinkDeliveryState } from './sinkDeliveryState';

/** So many paints in a row without a shared handle are no accident. */
export const HANDLE_STARVATION_THRESHOLD = 3;
const HANDLE_MISSING_PHASE_STALL_MS = 250;

export type SinkPublishState = ReturnType<typeof createSinkPublishStateRuntime>;

/** Judges from the sink's record which paints are news to the outputs, and which results still count. */
export function createSinkPublishStateRuntime({
  nativeSinkState: sink,
  getCurrentPublishTargetId,
}: {
  readonly nativeSinkState: SinkDeliveryState;
  readonly getCurrentPublishTargetId: () => number | null;
}) {
  const isComplete = ({ textureState, renderCount }: PaintContext) =>
    textureState === 'ok' && Number.isFinite(renderCount);

  return {
    /** Forgets which renders were delivered. What is being submitted right now no longer counts either. */
    resetSessionProgramCompletion() {
      sink.consecutiveMissingHandleCount = 0;
      sink.lastProgramCompletedAt = null;
      sink.lastProgramCompletedElapsedMs = null;
      sink.lastProgramCompletedHandleAt = null;
      sink.lastProgramCompletedRenderCount = 0;
      sink.publicationDelivery = null;
      sink.inFlightPublishRenderCounts = new Set();
    },
    isHandleMissingPhaseEligible: (nowMs = performance.now()) =>
      sink.consecutiveMissingHandleCount >= HANDLE_STARVATION_THRESHOLD &&
      sink.lastProgramCompletedElapsedMs !== null &&
      nowMs - sink.lastProgramCompletedElapsedMs >= HANDLE_MISSING_PHASE_STALL_MS,
    isPublishablePaintContext: (paint: PaintContext) =>
      isComplete(paint) && paint.renderCount > sink.lastProgramCompletedRenderCount,
    isAlreadyCompletedPaintContext: (paint: PaintContext) =>
      isComplete(paint) && paint.renderCount <= sink.lastProgramCompletedRenderCount,
    canApplyPublishResult: (paint: PaintContext) =>
      paint.sinkSessionId === sink.sessionId &&
      paint.publishTargetId === getCurrentPublishTargetId() &&
      sink.inFlightPublishRenderCounts.has(paint.renderCount),
    isRenderCountInFlight: (renderCount: number) => sink.inFlightPublishRenderCounts.has(renderCount),
    markRenderCountInFlight: (renderCount: number) => sink.inFlightPublishRenderCounts.add(renderCount),
    clearRenderCountInFlight: (renderCount: number) => sink.inFlightPublishRenderCounts.delete(renderCount),
  };
}
