import { createEventRate, type EventRate } from '#engine';
import type { PaintContext } from './paintContext';
import { incrementReasonCounter } from './reasonCounter';
import { REQUESTED_PAINT_OUTCOME_BY_NAME, type RequestedPaintOutcome } from './requestedPaintOutcomes';
import type { SharedTextureState } from './sharedTextureHandle';
import type { RequestedPaintCategory, SinkDeliveryState } from './sinkDeliveryState';
import type { SinkLifecycle } from './sinkLifecycle';
import type { SinkPublishState } from './sinkPublishState';

export const MISSING_SHARED_TEXTURE_HANDLE_ERROR =
  'Shared texture handle missing from offscreen paint event.';

/** A paint that the helper has asked for, and the render it should show. At most one is awaited. */
export interface RequestedPaintContext {
  readonly category: RequestedPaintCategory;
  readonly reason: string | null;
  readonly renderCount: number | null;
  readonly frameSequence: number | null;
  /** Wall clock. */
  readonly requestedAt: number | null;
}

interface NativePaintStateOptions {
  readonly nativeSinkState: SinkDeliveryState;
  readonly publishState: Pick<
    SinkPublishState,
    | 'isHandleMissingPhaseEligible'
    | 'isAlreadyCompletedPaintContext'
    | 'isRenderCountInFlight'
    | 'isPublishablePaintContext'
  >;
  readonly setSinkPhase: SinkLifecycle['setSinkPhase'];
  /** The program has an image again: whatever was tried to get one may be tried anew. */
  readonly endStartupWatch: () => void;
  /** Called with every paint; it limits itself. */
  readonly refreshStagePerfSnapshot: () => void;
}

export type NativePaintState = ReturnType<typeof createNativePaintStateRuntime>;

type FieldsOf<Value> = {
  [Field in keyof SinkDeliveryState]: [SinkDeliveryState[Field], Value] extends [
    Value,
    SinkDeliveryState[Field],
  ]
    ? Field
    : never;
}[keyof SinkDeliveryState];

/** The fields that tell how often an event came, how fast, and when last. */
interface EventFields {
  readonly count: FieldsOf<number>;
  readonly rate: FieldsOf<number | null>;
  readonly lastAt: FieldsOf<number | null>;
}

const eventFields = (fields: EventFields) => fields;
const PAINTS = eventFields({ count: 'paintCount', rate: 'paintFps', lastAt: 'lastPaintAt' });
const REQUESTED_PAINTS = eventFields({
  count: 'requestedPaintCount',
  rate: 'requestedPaintFps',
  lastAt: 'lastRequestedPaintAt',
});
const UNSOLICITED_PAINTS = eventFields({
  count: 'unsolicitedPaintCount',
  rate: 'unsolicitedPaintFps',
  lastAt: 'lastUnsolicitedPaintAt',
});
const PUBLISHABLE_PAINTS = eventFields({
  count: 'publishablePaintCount',
  rate: 'publishablePaintFps',
  lastAt: 'lastPublishablePaintAt',
});
const COMPLETIONS = eventFields({
  count: 'programCompletedCount',
  rate: 'programCompletionFps',
  lastAt: 'lastProgramCompletedElapsedMs',
});

const MISSING_TEXTURE_COUNTS = {
  'missing-texture': 'missingTextureCount',
  'missing-texture-info': 'missingTextureInfoCount',
  'missing-handle': 'missingHandleCount',
} as const;

const since = (earlier: number | null, now: number) => (earlier === null ? null : now - earlier);

/** Keeps the books of the stage window's paints. */
export function createNativePaintStateRuntime({
  nativeSinkState: sink,
  publishState,
  setSinkPhase,
  endStartupWatch,
  refreshStagePerfSnapshot,
}: NativePaintStateOptions) {
  /** Whether the last paint has become a program image yet. */
  let cycle: 'none' | 'open' | 'completed' = 'none';
  const rates = new Map<EventFields['rate'], EventRate>();

  function countEvent({ count, rate, lastAt }: EventFields, at: number) {
    const events = rates.get(rate) ?? createEventRate();
    rates.set(rate, events);
    // Unlike the wall clock, this one never goes back.
    const elapsedMs = performance.now();
    events.note(elapsedMs);
    sink[rate] = events.read(elapsedMs);
    sink[count] += 1;
    sink[lastAt] = at;
  }

  function setPendingRequestedPaintContext(context: RequestedPaintContext | null) {
    sink.pendingRequestedPaintCategory = context?.category ?? null;
    sink.pendingRequestedPaintReason = context?.reason ?? null;
    sink.pendingRequestedPaintRenderCount = context?.renderCount ?? null;
    sink.pendingRequestedPaintFrameSequence = context?.frameSequence ?? null;
    sink.pendingRequestedPaintRequestedAt = context?.requestedAt ?? null;
  }

  return {
    resetPaintCycle() {
      cycle = 'none';
      rates.clear();
    },
    setPendingRequestedPaintContext,
    clearPendingRequestedPaintContext: () => setPendingRequestedPaintContext(null),
    getPendingRequestedPaintContext: (): RequestedPaintContext | null =>
      sink.pendingRequestedPaintCategory && {
        category: sink.pendingRequestedPaintCategory,
        reason: sink.pendingRequestedPaintReason,
        renderCount: sink.pendingRequestedPaintRenderCount,
        frameSequence: sink.pendingRequestedPaintFrameSequence,
        requestedAt: sink.pendingRequestedPaintRequestedAt,
      },

    noteSinkPaint(now = Date.now()) {
      if (cycle === 'open') {
        sink.paintWithoutPublishCount += 1;
        sink.consecutivePaintWithoutPublishCount += 1;
      }
      cycle = 'open';
      countEvent(PAINTS, now);
      sink.firstPaintAt ??= now;
      sink.painting = true;
      sink.lastInvalidateToPaintMs = since(sink.lastInvalidateAt, now);
      sink.lastRenderCompletedToPaintMs = since(sink.lastStageRenderCompletedAtMs, now);
      sink.lastInvalidateAt = null;
      if (!sink.hasCompletedProgram) setSinkPhase('paint-received', { emit: true });
      refreshStagePerfSnapshot();
    },
    noteSinkHandle(handleFormat: string) {
      sink.handleCount += 1;
      sink.lastHandleAt = Date.now();
      sink.handleFormat = handleFormat;
    },
    /** What a paint is worth on arrival, whatever becomes of it later. */
    classifyRequestedPaintOutcome(paint: PaintContext): RequestedPaintOutcome {
      if (paint.textureState !== 'ok') return paint.textureState;
      const known =
        publishState.isAlreadyCompletedPaintContext(paint) ||
        publishState.isRenderCountInFlight(paint.renderCount);
      if (known) return 'duplicate';
      return publishState.isPublishablePaintContext(paint) ? 'publishable' : 'not-fresh';
    },
    noteRequestedPaintOutcome(
      category: RequestedPaintCategory,
      outcome: RequestedPaintOutcome,
      now = Date.now(),
    ) {
      const steady = category === 'steady-state';
      const fields = REQUESTED_PAINT_OUTCOME_BY_NAME[outcome];
      countEvent(REQUESTED_PAINTS, now);
      countEvent(fields, now);
      sink[steady ? 'steadyStateRequestedPaintCount' : 'startupRequestedPaintCount'] += 1;
      const categoryCount = steady ? fields.steadyStateCount : fields.startupCount;
      if (categoryCount) sink[categoryCount] += 1;
    },
    noteUnsolicitedPaint: (now = Date.now()) => countEvent(UNSOLICITED_PAINTS, now),
    notePublishablePaint: (now = Date.now()) => countEvent(PUBLISHABLE_PAINTS, now),
    noteDuplicatePublishablePaint() {
      sink.duplicatePublishablePaintCount += 1;
    },
    noteMissingTexture(
      textureState: Exclude<SharedTextureState, 'ok'>,
      request: Pick<RequestedPaintContext, 'reason' | 'category'> | null,
    ) {
      sink[MISSING_TEXTURE_COUNTS[textureState]] += 1;
      const fallback = { fallback: 'unsolicited' };
      incrementReasonCounter(sink.missingTextureReasonCounts, request?.reason, fallback);
      incrementReasonCounter(sink.missingTextureCategoryCounts, request?.category, fallback);
      if (textureState !== 'missing-handle') return;
      sink.consecutiveMissingHandleCount += 1;
      if (!publishState.isHandleMissingPhaseEligible()) return;
      sink.stallReason = MISSING_SHARED_TEXTURE_HANDLE_ERROR;
      setSinkPhase('handle-missing', { emit: true });
    },
    /** True when the phase has changed; the caller tells the world. */
    noteProgramCompletion({
      renderCount,
      handleAt,
    }: Pick<PaintContext, 'renderCount' | 'handleAt'>): boolean {
      countEvent(COMPLETIONS, performance.now());
      sink.hasCompletedProgram = true;
      // A stage that was given up may only have been slow.
      sink.unhealthy = false;
      sink.lastProgramCompletedAt = Date.now();
      sink.consecutiveMissingHandleCount = 0;
      sink.consecutivePaintWithoutPublishCount = 0;
      sink.lastProgramCompletedRenderCount = Math.max(sink.lastProgramCompletedRenderCount, renderCount);
      if (handleAt !== null) {
        sink.lastProgramCompletedHandleAt = Math.max(sink.lastProgramCompletedHandleAt ?? 0, handleAt);
      }
      sink.stallReason = null;
      sink.stallClassification = null;
      sink.lastProgramDropReason = null;
      sink.steadyStateRecoveryStage = 'none';
      cycle = 'completed';
      endStartupWatch();
      const phaseChanged = sink.phase !== 'publishing';
      sink.phase = 'publishing';
      return phaseChanged;
    },
  };
}
