import type { PixelSize } from '#shared';

import type { PublicationDelivery } from './publicationDelivery';
import type { ReasonCounter } from './reasonCounter';
import {
  createRequestedPaintOutcomeState,
  REQUESTED_PAINT_OUTCOMES,
  type RequestedPaintOutcomeState,
} from './requestedPaintOutcomes';

/** Holds back the first frames of a new render profile. */
export interface ProfileHandoffGate {
  readonly sessionId: string | null;
  readonly reason: string;
  /** Only newer renders belong to the new profile. */
  readonly armedRenderCount: number;
  readonly remainingWarmupPaints: number;
  readonly maxSuppressedPaintCount: number;
  readonly suppressedPaintCount: number;
  readonly targetRenderRequestReason: string;
  readonly armedAt: number;
}

/** How far the native output has come, or what ails it. */
export type SinkPhase =
  | 'idle'
  | 'window-created'
  | 'loading'
  | 'url-loaded'
  | 'stage-ready'
  | 'bootstrapped'
  | 'painting-started'
  | 'paint-received'
  | 'publishing'
  | 'handle-missing'
  | 'stalled'
  | 'unhealthy';

/** What a watchdog found wrong; "debug-recreate" is somebody's wish. */
export type NativeStallClassification =
  | 'stage-ready'
  | 'bootstrap-ack'
  | 'first-publish'
  | 'render-ack'
  | 'render-stall'
  | 'stage-lost'
  | 'handle-starvation'
  | 'pure-publish-stall'
  | 'debug-recreate';

/** What a stalled show is being helped with. */
type SteadyStateRecoveryStage = 'none' | 'repaint-requested' | 'surface-recovery-requested';

/** A rendered frame that the outputs are still owed. */
export interface SteadyStateTarget {
  readonly renderCount: number;
  readonly frameSequence: number | null;
  /** "awaiting_texture": its paint came without a texture, and a newer render is awaited. */
  readonly state: 'requested' | 'awaiting_texture';
}

export type RequestedPaintCategory = 'startup' | 'steady-state';

const none = <T>(): T | null => null;

/**
 * Everything the helper knows of its native output, the one that Syphon or Spout is fed from: one record for the
 * runtime's whole life, written in place by whoever learns something. Names ending in `At` hold wall-clock times,
 * in `Fps` events a second.
 */
export type SinkDeliveryState = ReturnType<typeof createSinkState> & RequestedPaintOutcomeState;

function createSinkState() {
  return {
    // The stage page, as the coordinator reports it.
    connected: false,
    sessionId: none<string>(),
    ready: false,
    bootstrapped: false,
    lastAckedBootstrapSessionId: none<string>(),
    renderCount: 0,
    lastRenderedFrameSequence: none<number>(),
    lastRenderedQualityPreset: none<string>(),
    lastRenderedAt: none<number>(),
    /** On the stage's own clock, as is the time of completion. */
    lastRenderRequestedAtMs: none<number>(),
    lastRenderRequestReason: none<string>(),
    lastStageRenderCompletedAtMs: none<number>(),
    lastStageRenderedMessageReceivedAtMs: none<number>(),
    /** From the request of the newest render to its completion. */
    lastStageRenderLeadMs: none<number>(),
    lastStageRenderCoalescedRequestCount: 0,

    // Phase and health.
    phase: 'idle' as SinkPhase,
    painting: false,
    hasCompletedProgram: false,
    /** Given up: nothing is watched, repainted or recovered until a new surface or a program image clears it. */
    unhealthy: false,
    isRecovering: false,
    stallReason: none<string>(),
    stallClassification: none<NativeStallClassification>(),
    surfaceRecoveryCount: 0,
    steadyStateRecoveryStage: 'none' as SteadyStateRecoveryStage,

    // Paints of the stage window. A requested one answers a repaint request of the helper.
    paintCount: 0,
    firstPaintAt: none<number>(),
    lastPaintAt: none<number>(),
    paintFps: none<number>(),
    requestedPaintCount: 0,
    startupRequestedPaintCount: 0,
    steadyStateRequestedPaintCount: 0,
    lastRequestedPaintAt: none<number>(),
    requestedPaintFps: none<number>(),
    unsolicitedPaintCount: 0,
    lastUnsolicitedPaintAt: none<number>(),
    unsolicitedPaintFps: none<number>(),
    publishablePaintCount: 0,
    lastPublishablePaintAt: none<number>(),
    publishablePaintFps: none<number>(),
    duplicatePublishablePaintCount: 0,
    handleCount: 0,
    lastHandleAt: none<number>(),
    handleFormat: none<string>(),
    missingTextureCount: 0,
    missingTextureInfoCount: 0,
    missingHandleCount: 0,
    /** Since the last completed program image. */
    consecutiveMissingHandleCount: 0,
    missingTextureReasonCounts: new Map() as ReasonCounter,
    missingTextureCategoryCounts: new Map() as ReasonCounter,
    /** Paints that came before the paint ahead of them had become a program image. */
    paintWithoutPublishCount: 0,
    consecutivePaintWithoutPublishCount: 0,
    lastInvalidateToPaintMs: none<number>(),
    lastRenderCompletedToPaintMs: none<number>(),

    // Submissions to the program session: one runs, one may wait.
    publishAttemptCount: 0,
    deferredPublishCount: 0,
    coalescedPublishCount: 0,
    discardedPendingPublishCount: 0,
    lastPendingPublishDiscardReason: none<string>(),
    pendingPublishDiscardReasonCounts: new Map() as ReasonCounter,
    discardedPublishResultCount: 0,
    lastPublishResultDiscardReason: none<string>(),
    publishResultDiscardReasonCounts: new Map() as ReasonCounter,
    publishInFlight: false,
    activePublishStartedAt: none<number>(),
    lastPublishStartedAt: none<number>(),
    lastPublishFinishedAt: none<number>(),
    lastPublishDurationMs: none<number>(),
    maxPublishDurationMs: none<number>(),
    averagePublishDurationMs: none<number>(),
    publishDurationSampleCount: 0,
    totalPublishDurationMs: 0,
    lastProgramDropReason: none<string>(),
    publicationDelivery: none<PublicationDelivery>(),
    inFlightPublishRenderCounts: new Set<number>(),
    profileHandoffGate: none<ProfileHandoffGate>(),

    // Program images that the session completed.
    programCompletedCount: 0,
    lastProgramCompletedAt: none<number>(),
    /** The same moment on the monotonic clock. */
    lastProgramCompletedElapsedMs: none<number>(),
    programCompletionFps: none<number>(),
    /** The newest render that became an image in the present stage session. */
    lastProgramCompletedRenderCount: 0,
    lastProgramCompletedHandleAt: none<number>(),

    // Repaint requests, and the frame still owed.
    repaintRequestCount: 0,
    repaintStartedCount: 0,
    repaintInvalidateCount: 0,
    repaintReasonCounts: new Map() as ReasonCounter,
    lastRepaintRequestedAt: none<number>(),
    lastRepaintReason: none<string>(),
    /** Invalidates that came a while after an earlier one which no paint had followed. */
    staleInvalidateCount: 0,
    lastInvalidateAt: none<number>(),
    suppressedRepaintRequestCount: 0,
    suppressedRepaintReasonCounts: new Map() as ReasonCounter,
    lastSuppressedRepaintReason: none<string>(),
    latestSeenRenderCount: 0,
    latestSeenFrameSequence: none<number>(),
    /** The newest render that a paint has brought to the outputs. */
    lastServedRenderCount: 0,
    steadyStateTarget: none<SteadyStateTarget>(),
    /** Whether another paint has come since the target's own came without a texture. */
    paintedSinceAwaitingTexture: false,
    pendingRequestedPaintCategory: none<RequestedPaintCategory>(),
    pendingRequestedPaintReason: none<string>(),
    pendingRequestedPaintRenderCount: none<number>(),
    pendingRequestedPaintFrameSequence: none<number>(),
    pendingRequestedPaintRequestedAt: none<number>(),

    // The surface that is painted on.
    appliedOsrFrameRate: none<number>(),
    requestedFrameSize: none<PixelSize>(),
    topologyFrameSize: none<PixelSize>(),
  };
}

export function createSinkDeliveryState(): SinkDeliveryState {
  return { ...createSinkState(), ...createRequestedPaintOutcomeState() };
}

/** Counters that tell of the show rather than of one surface, so that they may outlive it. */
const AGGREGATE_COUNTERS: readonly (keyof SinkDeliveryState)[] = [
  'paintCount',
  'requestedPaintCount',
  'startupRequestedPaintCount',
  'steadyStateRequestedPaintCount',
  ...REQUESTED_PAINT_OUTCOMES.flatMap(({ count, startupCount, steadyStateCount }) =>
    [count, startupCount, steadyStateCount].filter((field) => field !== null),
  ),
  'unsolicitedPaintCount',
  'publishablePaintCount',
  'duplicatePublishablePaintCount',
  'publishAttemptCount',
  'deferredPublishCount',
  'coalescedPublishCount',
  'discardedPendingPublishCount',
  'discardedPublishResultCount',
  'pendingPublishDiscardReasonCounts',
  'publishResultDiscardReasonCounts',
  'handleCount',
  'missingTextureCount',
  'missingTextureInfoCount',
  'missingHandleCount',
  'missingTextureReasonCounts',
  'missingTextureCategoryCounts',
  'programCompletedCount',
  'publishDurationSampleCount',
  'totalPublishDurationMs',
  'averagePublishDurationMs',
  'maxPublishDurationMs',
  'lastPublishDurationMs',
  'surfaceRecoveryCount',
  'repaintRequestCount',
  'repaintStartedCount',
  'repaintInvalidateCount',
  'repaintReasonCounts',
  'suppressedRepaintRequestCount',
  'suppressedRepaintReasonCounts',
  'staleInvalidateCount',
];

export function captureSinkAggregateCounters(state: SinkDeliveryState): Partial<SinkDeliveryState> {
  return Object.fromEntries(AGGREGATE_COUNTERS.map((field) => [field, state[field]]));
}
