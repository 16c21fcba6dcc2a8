/**
 * Why a frame of the program is asked for, and how much that matters to whoever reads its report: of several reasons
 * for one frame, the weightiest is told.
 */
const PRIORITIES = {
  bootstrap: 5,
  'authoritative-bootstrap': 5,
  'authoritative-output-config': 4,
  'authoritative-controls': 4,
  'authoritative-live-start': 3,
  'authoritative-live-stop': 3,
  'authoritative-camera': 3,
  'authoritative-live-controls': 3,
  'authoritative-render-loop': 1,
  'native-capture-fault': 0,
} as const;
export type StageRenderReason = keyof typeof PRIORITIES;

/** One frame that was asked for, by one or by many. */
interface StageRenderRequest {
  readonly renderRequestedAtMs: number;
  readonly renderRequestReason: StageRenderReason;
  /** How many further requests it stands for. */
  readonly coalescedRequestCount: number;
}

/** What is told of a finished frame's request; nulls for a frame that nobody had asked for. */
interface StageRenderMetadata {
  readonly renderRequestedAtMs: number | null;
  readonly renderRequestReason: StageRenderReason | null;
  readonly coalescedRequestCount: number;
  readonly renderCompletedAtMs: number;
}

/** A frame that takes longer than this is lost; asking again costs nothing when it isn't. */
const RECEIPT_PATIENCE_MS = 1000;

function merge(
  request: StageRenderRequest | null,
  reason: StageRenderReason,
  nowMs: number,
): StageRenderRequest {
  if (!request) {
    return { renderRequestedAtMs: nowMs, renderRequestReason: reason, coalescedRequestCount: 0 };
  }
  const outweighs = PRIORITIES[reason] > PRIORITIES[request.renderRequestReason];
  return {
    ...request,
    renderRequestReason: outweighs ? reason : request.renderRequestReason,
    coalescedRequestCount: request.coalescedRequestCount + 1,
  };
}

/** Asks for a frame; one that is late already shouldn't wait for the display. */
export type RequestFrame = (isLate?: boolean) => void;

/** Turns many requests into few frames: one is under way, and at most one more follows it. */
export function createStageRenderRequestQueue({ requestRender }: { requestRender: RequestFrame }) {
  let pending: StageRenderRequest | null = null;
  let followup: StageRenderRequest | null = null;
  /** Not as a time of day, which somebody may set back. */
  let askedAtMs = 0;

  function render(isLate = false) {
    askedAtMs = performance.now();
    requestRender(isLate);
  }

  return {
    getPendingRequest: () => pending,
    getFollowupRequest: () => followup,
    reset() {
      pending = null;
      followup = null;
    },
    requestStageRender(reason: StageRenderReason): StageRenderRequest {
      const nowMs = Date.now();
      const wasPending = pending;
      // The frame under way may have taken its live controls already.
      const waitsForNext = wasPending !== null && reason === 'authoritative-live-controls';
      if (!waitsForNext) pending = merge(pending, reason, nowMs);
      if (wasPending && PRIORITIES[reason] > 0) followup = merge(followup, reason, nowMs);
      const isPatient = waitsForNext || reason === 'authoritative-render-loop';
      const isLost = performance.now() - askedAtMs >= RECEIPT_PATIENCE_MS;
      if (!wasPending || !isPatient || isLost) render();
      return pending!;
    },
    /** A frame is finished: answers whose it was, and asks for the next one if somebody waits for it. */
    consumeRenderedMetadata(nowMs = Date.now()): {
      renderMetadata: StageRenderMetadata;
      triggeredFollowup: boolean;
    } {
      const renderMetadata: StageRenderMetadata = {
        renderRequestedAtMs: pending?.renderRequestedAtMs ?? null,
        renderRequestReason: pending?.renderRequestReason ?? null,
        coalescedRequestCount: pending?.coalescedRequestCount ?? 0,
        renderCompletedAtMs: nowMs,
      };
      pending = followup;
      followup = null;
      if (pending) render(true);
      return { renderMetadata, triggeredFollowup: pending !== null };
    },
  };
}
export type StageRenderRequestQueue = ReturnType<typeof createStageRenderRequestQueue>;
