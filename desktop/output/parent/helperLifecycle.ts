import type { ChildProcess } from 'node:child_process';
import { createDeferred, type Deferred } from '#engine';

type HelperLifecyclePhase =
  | 'idle'
  /** Its process is on its way and hasn't reported yet. */
  | 'starting'
  | 'ready'
  /** It has accepted a configuration. */
  | 'running'
  /** As "starting", after a failure. */
  | 'recovering'
  | 'stopping'
  /** Wanted, and not there; the reason stays until something new is tried. */
  | 'failed'
  | 'disposed';

/** The main process's view of its output helper. */
interface HelperLifecycleState {
  readonly phase: HelperLifecyclePhase;
  /** The newest configuration needs a helper. */
  readonly desired: boolean;
  /** The running helper knows the show of the main window. */
  readonly sourceBootstrapped: boolean;
  readonly failureReason: string | null;
  /** The next helper has to be told the configuration once more. */
  readonly configReplayPending: boolean;
  /** Rises with every start. */
  readonly generation: number;
}

export type HelperLifecycleEvent =
  | { type: 'wanted'; wanted: boolean }
  | { type: 'start'; recovery: boolean }
  | { type: 'ready' }
  | { type: 'configured' }
  | { type: 'bootstrapped'; bootstrapped: boolean }
  | { type: 'start-failed'; reason: string }
  | { type: 'exited'; reason: string }
  | { type: 'recovery-due' }
  | { type: 'restart' }
  | { type: 'shutdown' }
  /** Carries the generation that was shut down: a newer helper isn't meant. */
  | { type: 'shutdown-complete'; generation: number }
  | { type: 'failure-seen' }
  | { type: 'replayed' }
  | { type: 'disposed' };

export const IDLE_HELPER_LIFECYCLE: HelperLifecycleState = Object.freeze({
  phase: 'idle',
  desired: false,
  sourceBootstrapped: false,
  failureReason: null,
  configReplayPending: false,
  generation: 0,
});

const canSend = ({ phase }: HelperLifecycleState) => phase === 'ready' || phase === 'running';

/** What doesn't fit the moment leaves the very same state. */
export function reduceHelperLifecycle(
  state: HelperLifecycleState,
  event: HelperLifecycleEvent,
): HelperLifecycleState {
  const { phase, desired } = state;
  if (phase === 'disposed') return state;
  const quiet = { ...state, sourceBootstrapped: false, failureReason: null };
  const failed = (reason: string): HelperLifecycleState =>
    desired ? { ...quiet, phase: 'failed', failureReason: reason } : { ...quiet, phase: 'idle' };

  switch (event.type) {
    case 'wanted':
      return { ...state, desired: event.wanted };
    case 'start': {
      const mayStart =
        phase === 'idle' || phase === 'failed' || phase === 'recovering' || (phase === 'stopping' && desired);
      if (!mayStart) return state;
      return {
        ...state,
        phase: event.recovery ? 'recovering' : 'starting',
        sourceBootstrapped: false,
        generation: state.generation + 1,
      };
    }
    case 'ready':
      return { ...state, phase: 'ready', failureReason: null };
    case 'configured':
      return canSend(state) ? { ...state, phase: 'running' } : state;
    case 'bootstrapped':
      return { ...state, sourceBootstrapped: event.bootstrapped && canSend(state) };
    case 'start-failed':
      return failed(event.reason);
    case 'exited':
      if (phase === 'stopping') return { ...quiet, phase: 'idle' };
      return { ...failed(event.reason), configReplayPending: desired };
    case 'recovery-due':
      if (!desired || phase !== 'failed') return state;
      return { ...state, phase: 'recovering', configReplayPending: true };
    case 'restart':
      if (!desired || phase === 'stopping') return state;
      return { ...quiet, phase: 'stopping', configReplayPending: true };
    case 'shutdown':
      return { ...quiet, phase: 'stopping', desired: false, configReplayPending: false };
    case 'shutdown-complete':
      return phase === 'stopping' && event.generation === state.generation
        ? { ...quiet, phase: 'idle' }
        : state;
    case 'failure-seen':
      return { ...state, failureReason: null };
    case 'replayed':
      return { ...state, configReplayPending: false };
    case 'disposed':
      return { ...quiet, phase: 'disposed', desired: false, configReplayPending: false };
  }
}

/** Keeps that view, and the one start on which everybody who needs a helper waits. */
export interface HelperLifecycleRuntime {
  getSnapshot(): HelperLifecycleState;
  /** The helper has reported and may be talked to. */
  canSend(): boolean;
  setDesired(wanted: boolean): void;
  markConfigured(): void;
  setSourceBootstrapped(bootstrapped: boolean): void;
  getStartPromise(): Promise<ChildProcess> | null;
  /** The running start, or a new one. Null when this is no moment to start. */
  beginStart(options?: { recovery?: boolean }): Promise<ChildProcess> | null;
  /** False when nobody waits for a helper. */
  resolveReady(child: ChildProcess): boolean;
  noteSpawnFailure(reason: string): void;
  /** True when nobody had asked it to end. */
  noteChildExit(reason: string): boolean;
  scheduleRecovery(): boolean;
  /** The generation that is to end, for `completeShutdown`; null when there is nothing to restart. */
  beginRestart(): number | null;
  beginShutdown(): number;
  completeShutdown(generation: number): void;
  /** A helper is wanted, and the last one failed. */
  hasLatchedFailure(): boolean;
  clearFailureReason(): void;
  /** Whether the new helper has to be told the configuration, which is then taken as done. */
  consumeConfigReplayIntent(): boolean;
  dispose(): void;
}

export function createHelperLifecycleRuntime(): HelperLifecycleRuntime {
  let state = IDLE_HELPER_LIFECYCLE;
  let start: Deferred<ChildProcess> | null = null;

  /** True when it changed anything. */
  function apply(event: HelperLifecycleEvent) {
    const previous = state;
    state = reduceHelperLifecycle(state, event);
    return state !== previous;
  }

  function rejectStart(reason: string) {
    const rejected = start;
    start = null;
    rejected?.reject(new Error(reason));
  }

  return {
    getSnapshot: () => state,
    canSend: () => canSend(state),
    setDesired: (wanted) => void apply({ type: 'wanted', wanted }),
    markConfigured: () => void apply({ type: 'configured' }),
    setSourceBootstrapped: (bootstrapped) => void apply({ type: 'bootstrapped', bootstrapped }),
    getStartPromise: () => start?.promise ?? null,
    beginStart({ recovery = false } = {}) {
      if (start || !apply({ type: 'start', recovery })) return start?.promise ?? null;
      start = createDeferred();
      return start.promise;
    },
    resolveReady(child) {
      if (!start) return false;
      const resolved = start;
      start = null;
      apply({ type: 'ready' });
      resolved.resolve(child);
      return true;
    },
    noteSpawnFailure(reason) {
      if (apply({ type: 'start-failed', reason })) rejectStart(reason);
    },
    noteChildExit(reason) {
      const wasExpected = state.phase === 'stopping';
      if (!apply({ type: 'exited', reason })) return false;
      rejectStart(reason);
      return !wasExpected;
    },
    scheduleRecovery: () => apply({ type: 'recovery-due' }),
    beginRestart() {
      if (!apply({ type: 'restart' })) return null;
      rejectStart('Output helper session is restarting.');
      return state.generation;
    },
    beginShutdown() {
      if (apply({ type: 'shutdown' })) rejectStart('Output helper runtime no longer needed.');
      return state.generation;
    },
    completeShutdown: (generation) => void apply({ type: 'shutdown-complete', generation }),
    hasLatchedFailure: () => state.desired && state.phase === 'failed',
    clearFailureReason: () => void apply({ type: 'failure-seen' }),
    consumeConfigReplayIntent() {
      const { configReplayPending } = state;
      apply({ type: 'replayed' });
      return configReplayPending;
    },
    dispose() {
      if (apply({ type: 'disposed' })) rejectStart('Output helper proxy disposed.');
    },
  };
}
