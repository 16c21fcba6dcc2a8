import { type CanonicalAuthoritativeStatus, resolveConcreteAuthoritativeStatusSessionId } from '#shared';

/** The ways in which a program frame reaches people: Syphon or Spout, and the Display window. */
export const PROGRAM_OUTPUT_KINDS = Object.freeze({
  transport: 'transport',
  directDisplay: 'direct-display',
} as const);
export type ProgramOutputKind = (typeof PROGRAM_OUTPUT_KINDS)[keyof typeof PROGRAM_OUTPUT_KINDS];

/** Travels with a frame to one output, and proves there that the show is live. */
export interface ProgramDeliveryToken {
  readonly authoritativeSessionId: string;
  readonly deliveryGeneration: number;
  readonly requestId: number;
  readonly outputKind: ProgramOutputKind;
  readonly outputGeneration: number;
  readonly frameSequence: number;
  readonly renderCount: number;
}

/** The stage's answer to a request to go live. */
type StageAck = 'none' | 'accepted' | 'rendered-active';

/** A request that is settled, and every lower one with it. */
type HighWater = Pick<ProgramDeliveryToken, 'authoritativeSessionId' | 'deliveryGeneration' | 'requestId'>;

/** How far the newest request to go live has come. */
export interface ProgramDeliveryStatus {
  readonly authoritativeSessionId: string | null;
  readonly deliveryGeneration: number;
  readonly transitionKind: 'none' | 'live-start';
  readonly requestId: number | null;
  readonly stageAck: StageAck;
  /** The render from which on a delivered frame proves the request. */
  readonly semanticReadyRenderCount: number | null;
  readonly pending: boolean;
  readonly visualDeliveryArmed: boolean;
  readonly bootstrapped: boolean;
  readonly lastDeliveredRenderCountByOutput: Readonly<Record<ProgramOutputKind, number>>;
  readonly completedHighWater: HighWater | null;
  readonly failedHighWater: HighWater | null;
  readonly acceptedOutputKind: ProgramOutputKind | null;
  readonly timeoutBudgetMs: number | null;
  readonly timeoutArmed: boolean;
  readonly timeoutReason: string | null;
  readonly error: 'program-delivery-timeout' | null;
  readonly staleCompletionCount: number;
}

/** What the stage says of itself, as far as going live is concerned. */
export type LiveStageStatus = Pick<
  CanonicalAuthoritativeStatus,
  'sinkSessionId' | 'canonicalLive' | 'appliedRequestIds'
>;

interface ProgramDeliveryOptions {
  /** Rises whenever that output is replaced by another; null while there is none. */
  readonly getOutputGeneration: (kind: ProgramOutputKind) => number | null;
  readonly isOutputConfigured: (kind: ProgramOutputKind) => boolean;
  readonly resolveTimeoutBudgetMs: () => number;
  readonly onDeliveryAccepted?: (token: ProgramDeliveryToken) => void;
  readonly onDeliveryTimeout?: (
    details: HighWater & { readonly timeoutBudgetMs: number; readonly reason: string },
  ) => void;
}

/** The status, if it belongs to that stage session. */
export function resolveCurrentAuthoritativeStatus<Status extends LiveStageStatus>(
  status: Status | null,
  expectedSessionId: string | null,
): Status | null {
  return expectedSessionId && resolveConcreteAuthoritativeStatusSessionId(status) === expectedSessionId
    ? status
    : null;
}

function readLiveTransition(
  status: LiveStageStatus | null,
): { readonly requestId: number; readonly stageAck: StageAck } | null {
  const live = status?.canonicalLive;
  if (!live?.desiredActive || !live.requestId) return null;
  if (live.phase !== 'starting' && live.phase !== 'live') return null;
  const { requestId } = live;
  if (live.phase === 'live' && live.settled) return { requestId, stageAck: 'rendered-active' };
  return {
    requestId,
    stageAck: status!.appliedRequestIds.liveInputToggle >= requestId ? 'accepted' : 'none',
  };
}

const NO_DELIVERIES: Readonly<Record<ProgramOutputKind, number>> = Object.freeze({
  transport: 0,
  'direct-display': 0,
});

const NO_TRANSITION = {
  transitionKind: 'none',
  requestId: null,
  stageAck: 'none',
  semanticReadyRenderCount: null,
  pending: false,
  lastDeliveredRenderCountByOutput: NO_DELIVERIES,
  acceptedOutputKind: null,
  timeoutBudgetMs: null,
  error: null,
} as const satisfies Partial<ProgramDeliveryStatus>;

/**
 * Going live is done when people can see it: a frame that the stage rendered after it was live has reached a
 * configured output. This follows the newest request until then, or until its time is up.
 */
export function createProgramDeliveryRuntime({
  getOutputGeneration,
  isOutputConfigured,
  resolveTimeoutBudgetMs,
  onDeliveryAccepted,
  onDeliveryTimeout,
}: ProgramDeliveryOptions) {
  let timer: ReturnType<typeof setTimeout> | null = null;
  /** The last frame delivered to each output: it may prove the request later, once the stage says it is live. */
  let delivered: Partial<Record<ProgramOutputKind, ProgramDeliveryToken>> = {};
  let status: ProgramDeliveryStatus = {
    authoritativeSessionId: null,
    deliveryGeneration: 0,
    ...NO_TRANSITION,
    visualDeliveryArmed: false,
    bootstrapped: false,
    completedHighWater: null,
    failedHighWater: null,
    timeoutArmed: false,
    timeoutReason: null,
    staleCompletionCount: 0,
  };

  const update = (changes: Partial<ProgramDeliveryStatus>) => {
    status = { ...status, ...changes };
  };

  function clearWatchdog() {
    if (timer) clearTimeout(timer);
    timer = null;
    update({ timeoutArmed: false, timeoutReason: null });
  }

  function resetTransition() {
    clearWatchdog();
    delivered = {};
    update(NO_TRANSITION);
  }

  function invalidate() {
    resetTransition();
    update({
      deliveryGeneration: status.deliveryGeneration + 1,
      completedHighWater: null,
      failedHighWater: null,
    });
    return status.deliveryGeneration;
  }

  const belongsHere = (mark: HighWater) =>
    mark.authoritativeSessionId === status.authoritativeSessionId &&
    mark.deliveryGeneration === status.deliveryGeneration;

  const isSettled = (requestId: number) =>
    [status.completedHighWater, status.failedHighWater].some(
      (mark) => mark && belongsHere(mark) && mark.requestId >= requestId,
    );

  const currentRequest = (): HighWater =>
    Object.freeze({
      authoritativeSessionId: status.authoritativeSessionId!,
      deliveryGeneration: status.deliveryGeneration,
      requestId: status.requestId!,
    });

  const isCurrent = (token: ProgramDeliveryToken | null | undefined): token is ProgramDeliveryToken =>
    !!token &&
    status.visualDeliveryArmed &&
    status.pending &&
    belongsHere(token) &&
    token.requestId === status.requestId &&
    token.outputGeneration === getOutputGeneration(token.outputKind) &&
    isOutputConfigured(token.outputKind);

  const canCompleteWithToken = (
    token: ProgramDeliveryToken | null | undefined,
  ): token is ProgramDeliveryToken =>
    isCurrent(token) &&
    status.stageAck === 'rendered-active' &&
    status.semanticReadyRenderCount !== null &&
    token.renderCount >= status.semanticReadyRenderCount;

  function complete(token: ProgramDeliveryToken | undefined) {
    if (!canCompleteWithToken(token)) return false;
    clearWatchdog();
    update({
      completedHighWater: currentRequest(),
      acceptedOutputKind: token.outputKind,
      pending: false,
      error: null,
    });
    onDeliveryAccepted?.(token);
    return true;
  }

  return {
    /** Takes in what the stage says now. */
    sync({
      authoritativeStatus,
      sessionId,
      programOutputConfigured,
      sourceBootstrapped,
      renderCount,
      latestSeenRenderCount,
    }: {
      readonly authoritativeStatus: LiveStageStatus | null;
      readonly sessionId: string | null;
      readonly programOutputConfigured: boolean;
      readonly sourceBootstrapped: boolean;
      readonly renderCount: number;
      readonly latestSeenRenderCount: number;
    }): ProgramDeliveryStatus {
      const sessionChanged = sessionId !== status.authoritativeSessionId;
      if (sessionChanged || (status.bootstrapped && !sourceBootstrapped)) invalidate();
      update({
        authoritativeSessionId: sessionId,
        bootstrapped: sourceBootstrapped,
        visualDeliveryArmed: programOutputConfigured && sourceBootstrapped && sessionId !== null,
      });

      const transition = status.visualDeliveryArmed
        ? readLiveTransition(resolveCurrentAuthoritativeStatus(authoritativeStatus, sessionId))
        : null;
      if (!transition) {
        resetTransition();
        return status;
      }
      const { requestId, stageAck } = transition;
      if (status.requestId !== null && requestId < status.requestId) return status;
      if (requestId !== status.requestId) {
        resetTransition();
        update({ timeoutBudgetMs: resolveTimeoutBudgetMs() });
      }
      update({ transitionKind: 'live-start', requestId, stageAck, pending: !isSettled(requestId) });
      if (!status.pending || stageAck !== 'rendered-active') return status;

      if (status.semanticReadyRenderCount === null) {
        update({ semanticReadyRenderCount: Math.max(renderCount, latestSeenRenderCount) });
      }
      Object.values(PROGRAM_OUTPUT_KINDS).some((kind) => complete(delivered[kind]));
      return status;
    },
    /** Makes every earlier token worthless. */
    invalidate,
    /** Null while nothing has to be proven, or nothing can be. The frame then goes out without one. */
    createToken({
      outputKind,
      frameSequence,
      renderCount,
    }: {
      readonly outputKind: ProgramOutputKind;
      readonly frameSequence: number | null;
      readonly renderCount: number;
    }): ProgramDeliveryToken | null {
      if (!status.visualDeliveryArmed || !status.pending || !isOutputConfigured(outputKind)) return null;
      const outputGeneration = getOutputGeneration(outputKind);
      if (outputGeneration === null) return null;
      return Object.freeze({
        ...currentRequest(),
        outputKind,
        outputGeneration,
        frameSequence: frameSequence ?? renderCount,
        renderCount,
      });
    },
    canCompleteWithToken: (token: ProgramDeliveryToken | null): boolean => canCompleteWithToken(token),
    /** True when the token still counted, whether or not it was enough. */
    noteDeliveredFrame(token: ProgramDeliveryToken | null): boolean {
      if (!isCurrent(token)) {
        update({ staleCompletionCount: status.staleCompletionCount + 1 });
        return false;
      }
      const counts = status.lastDeliveredRenderCountByOutput;
      update({
        lastDeliveredRenderCountByOutput: {
          ...counts,
          [token.outputKind]: Math.max(counts[token.outputKind], token.renderCount),
        },
      });
      delivered[token.outputKind] = token;
      complete(token);
      return true;
    },
    /** Starts the request's time. A timer that runs is never extended. */
    scheduleWatchdog(reason = 'program delivery'): boolean {
      if (!status.visualDeliveryArmed || !status.pending || status.stageAck !== 'rendered-active' || timer) {
        return false;
      }
      const request = currentRequest();
      const timeoutBudgetMs = status.timeoutBudgetMs ?? resolveTimeoutBudgetMs();
      timer = setTimeout(() => {
        // Whatever ends a request clears its timer, so this one is still the request's own.
        timer = null;
        update({
          timeoutArmed: false,
          pending: false,
          error: 'program-delivery-timeout',
          failedHighWater: request,
        });
        onDeliveryTimeout?.({ ...request, timeoutBudgetMs, reason });
      }, timeoutBudgetMs);
      update({ timeoutBudgetMs, timeoutArmed: true, timeoutReason: reason });
      return true;
    },
    isPending: () => status.pending,
    getStatus: () => status,
  };
}

export type ProgramDelivery = ReturnType<typeof createProgramDeliveryRuntime>;
