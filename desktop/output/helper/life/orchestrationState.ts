import { isPositiveProtocolInteger } from '#engine';
import {
  type CanonicalAuthoritativeStatus,
  notifyMirrorObserver,
  OUTPUT_ORCHESTRATION_PHASES,
  type OutputOrchestrationPhase,
} from '#shared';

/** What the phase of the output follows from. */
export interface OrchestrationFacts {
  readonly isDisposed: boolean;
  readonly isDisposing: boolean;
  readonly pendingConfigurations: number;
  readonly appliedConfigurations: number;
  readonly isRecovering: boolean;
  /** Going live has been asked for, and nobody has seen it yet. */
  readonly isGoingLive: boolean;
  /** The program has somewhere to go, and the stage is to render it. */
  readonly isStageWanted: boolean;
  readonly isStageBootstrapped: boolean;
  readonly isSourceLive: boolean;
}

export function resolveOrchestrationPhase(facts: OrchestrationFacts): OutputOrchestrationPhase {
  const phases = OUTPUT_ORCHESTRATION_PHASES;
  if (facts.isDisposed) return phases.disposed;
  if (facts.isDisposing) return phases.shuttingDown;
  if (facts.pendingConfigurations > 0) return phases.configuring;
  if (facts.isRecovering) return phases.recovering;
  if (facts.isGoingLive) return phases.transitioningLive;
  if (!facts.isStageWanted) return facts.appliedConfigurations > 0 ? phases.ready : phases.idle;
  if (!facts.isStageBootstrapped) return phases.bootstrapping;
  return facts.isSourceLive ? phases.live : phases.ready;
}

interface OutputLifecycleStateOptions {
  /** Everything but what is counted here. */
  readFacts(): Omit<OrchestrationFacts, 'pendingConfigurations' | 'appliedConfigurations'>;
  isProgramOutputActive(): boolean;
  publishStatus(): void;
}

/** Says at any moment which phase the output is in, and whether the application may be updated meanwhile. */
export interface OutputLifecycleState {
  getOrchestrationPhase(): OutputOrchestrationPhase;
  /** The stage was asked to go live, and nobody has seen it live yet. */
  isGoingLive(): boolean;
  getUpdateWorkSafe(): boolean;
  subscribeUpdateWorkSafe(listener: (safe: boolean) => void): () => void;
  /** The source asks the stage to go live: by a bootstrap, or by a command with a request id. */
  beginSourceLiveTransition(requestId: unknown, options?: { readonly bootstrap?: boolean }): void;
  /** The source doesn't ask for that any more, and the stage may never have heard of it. */
  withdrawSourceLiveTransition(): void;
  /** Ends that transition once the stage has answered it. */
  settleSourceLiveTransition(status: LiveAnswer | null): void;
  beginConfigApply(): void;
  endConfigApply(result: { readonly applied: boolean }): void;
  /** Whatever changed anything calls this. */
  emitStatusChange(): void;
}

type LiveAnswer = Pick<CanonicalAuthoritativeStatus, 'canonicalLive' | 'appliedRequestIds'>;

/** A bootstrap brings its live input along, without a request of its own. */
const BOOTSTRAP = 0;

export function createOutputLifecycleStateRuntime({
  readFacts,
  isProgramOutputActive,
  publishStatus,
}: OutputLifecycleStateOptions): OutputLifecycleState {
  let pendingConfigurations = 0;
  let appliedConfigurations = 0;
  /** The live request that the stage has yet to answer. */
  let liveTarget: number | null = null;
  const listeners = new Set<(safe: boolean) => void>();

  const isGoingLive = () => readFacts().isGoingLive || liveTarget !== null;

  const getOrchestrationPhase = () =>
    resolveOrchestrationPhase({
      ...readFacts(),
      isGoingLive: isGoingLive(),
      pendingConfigurations,
      appliedConfigurations,
    });

  function getUpdateWorkSafe() {
    const phase = getOrchestrationPhase();
    return (phase === 'idle' || phase === 'ready') && !isProgramOutputActive();
  }

  let lastPublishedSafe: boolean | null = null;

  function publishSafety() {
    const safe = getUpdateWorkSafe();
    if (safe === lastPublishedSafe) return;
    lastPublishedSafe = safe;
    for (const listener of listeners) notifyMirrorObserver(listener, safe);
  }

  function emitStatusChange() {
    publishSafety();
    publishStatus();
  }

  return {
    getOrchestrationPhase,
    isGoingLive,
    getUpdateWorkSafe,
    subscribeUpdateWorkSafe(listener) {
      listeners.add(listener);
      return () => {
        listeners.delete(listener);
      };
    },
    beginSourceLiveTransition(requestId, { bootstrap = false } = {}) {
      if (bootstrap) liveTarget = BOOTSTRAP;
      // No answer ever reaches an id that is none: only the next live bootstrap ends that.
      else if (isPositiveProtocolInteger(requestId)) liveTarget = Math.max(liveTarget ?? 0, requestId);
      else liveTarget = Number.POSITIVE_INFINITY;
      publishSafety();
    },
    withdrawSourceLiveTransition() {
      liveTarget = null;
      publishSafety();
    },
    settleSourceLiveTransition(status) {
      if (liveTarget === null || !status) return;
      const { canonicalLive, appliedRequestIds } = status;
      const failed = canonicalLive.phase === 'error';
      // What has failed is never applied.
      const answeredId = failed ? (canonicalLive.requestId ?? 0) : appliedRequestIds.liveInputToggle;
      const answered =
        liveTarget === BOOTSTRAP ? canonicalLive.desiredActive === true || failed : answeredId >= liveTarget;
      if (!answered || !(canonicalLive.settled || failed)) return;
      liveTarget = null;
      publishSafety();
    },
    beginConfigApply() {
      pendingConfigurations++;
      emitStatusChange();
    },
    endConfigApply({ applied }) {
      pendingConfigurations--;
      if (applied) appliedConfigurations++;
      emitStatusChange();
    },
    emitStatusChange,
  };
}
