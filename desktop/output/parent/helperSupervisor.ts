import type { ChildProcess } from 'node:child_process';
import { readErrorMessage } from '#engine';
import { type MessageFromOutputHelper, OUTPUT_HELPER_VERSIONS, type OutputHelperMessage } from '#shared';
import type { HelperAudioCapture } from './collaborators';
import type { HelperChildProcessRuntime, HelperExit } from './helperChildProcess';
import type { HelperLifecycleRuntime } from './helperLifecycle';
import type { OutputReplaySourceReplayPolicy } from './helperReseed';
import type { UpdateWorkSafety } from './updateWorkSafety';

const VERSION_MISMATCH =
  'Output helper configuration/program/image protocol mismatch. Rebuild desktop assets.';
const PROXY_DISPOSED = 'Output helper proxy is disposed.';
const NO_LONGER_NEEDED = 'Output helper runtime no longer needed.';

/** A helper that has lived this long could live, also without a program to draw: the next one comes at once again. */
const STEADY_LIFE_MS = 10_000;
const LONGEST_RECOVERY_DELAY_MS = 30_000;

/** Ends that somebody asked for. */
const EXPECTED_CANCELLATIONS = new Set([
  NO_LONGER_NEEDED,
  PROXY_DISPOSED,
  'Output helper proxy disposed.',
  'Output helper session is restarting.',
]);

/** What came of a restart; it never throws. */
export interface HelperRestart {
  readonly ok: boolean;
  readonly previousPid: number | null;
  readonly nextPid: number | null;
  readonly helperDemandWanted: boolean;
  readonly helperRunning: boolean;
  readonly error?: string;
}

/** Sees to it that there is a helper whenever one is needed, and none otherwise. */
export interface HelperSupervisor {
  /** The helper, once it can be talked to. */
  ensureChild(): Promise<ChildProcess>;
  /** The same without waiting; only an unexpected failure is an error then. */
  startDetached(): void;
  /** A helper's first word: from now on it can be talked to, unless it speaks another version. */
  handleReady(ready: OutputHelperMessage<'ready'>, child: ChildProcess): void;
  restart(policy?: OutputReplaySourceReplayPolicy): Promise<HelperRestart>;
  /** The helper has drawn the program. */
  noteProgram(): void;
  /** Ends the helper for good, or until it is wanted again. */
  shutdown(): Promise<void>;
  dispose(): Promise<void>;
}

interface HelperSupervisorOptions {
  readonly lifecycle: HelperLifecycleRuntime;
  readonly childProcess: HelperChildProcessRuntime;
  readonly safety: UpdateWorkSafety;
  readonly audioCapture?: HelperAudioCapture | null;
  readonly recoveryDelayMs: number;
  /** Only a main window that takes part in the show gets a dead helper back by itself. */
  hasSource(): boolean;
  onMessage(message: MessageFromOutputHelper, child: ChildProcess): void;
  /** The helper can be talked to; what the last one knew is to be told again. */
  onReady(child: ChildProcess, policy: OutputReplaySourceReplayPolicy): Promise<void>;
  /** Whoever waits for an answer of this helper waits in vain. */
  onLost(child: ChildProcess, reason: string): void;
  publishStatus(): void;
}

export function createHelperSupervisor({
  lifecycle,
  childProcess,
  safety,
  audioCapture,
  recoveryDelayMs,
  hasSource,
  onMessage,
  onReady,
  onLost,
  publishStatus,
}: HelperSupervisorOptions): HelperSupervisor {
  const isDesired = () => lifecycle.getSnapshot().desired;
  let disposed = false;
  let recovery: NodeJS.Timeout | undefined;
  let spawnedAtMs = 0;
  let hasDrawn = false;
  /** Helpers in a row that didn't live. */
  let earlyEnds = 0;
  let nextReplayPolicy: OutputReplaySourceReplayPolicy = 'restore-cached-source-state';

  function cancelRecovery() {
    clearTimeout(recovery);
    recovery = undefined;
  }

  async function ensureChild({ isRecovery = false } = {}): Promise<ChildProcess> {
    if (disposed) throw new Error(PROXY_DISPOSED);
    const child = childProcess.getChild();
    if (child && lifecycle.canSend()) return child;
    cancelRecovery();
    const pending = lifecycle.getStartPromise();
    if (pending) return pending;
    if (child) {
      // Two helpers would fight for the same outputs: the old one ends first, if it does.
      if (await childProcess.getShutdown()?.catch(() => false)) return ensureChild();
      throw Object.assign(new Error('Output helper process is still running but unavailable.'), {
        code: 'output-helper-process-unavailable',
      });
    }
    if (!isDesired()) throw new Error(NO_LONGER_NEEDED);
    const start = lifecycle.beginStart({ recovery: isRecovery });
    if (!start) throw new Error('Output helper lifecycle cannot start a child now.');
    safety.invalidate();
    spawn();
    return start;
  }

  function spawn() {
    spawnedAtMs = performance.now();
    hasDrawn = false;
    try {
      const child = childProcess.spawn({ onMessage, onError, onExit, onDisconnect });
      audioCapture?.attachHelper(
        child,
        (message) => childProcess.isCurrent(child) && childProcess.notify(message),
      );
    } catch (error) {
      noteFailedStart(error);
    }
  }

  function noteFailedStart(error: unknown) {
    lifecycle.noteSpawnFailure(readErrorMessage(error));
    publishStatus();
    scheduleRecovery();
  }

  function detach(work: Promise<unknown>) {
    work.catch((error) => {
      if (!EXPECTED_CANCELLATIONS.has(readErrorMessage(error))) throw error;
    });
  }

  function onDisconnect(child: ChildProcess) {
    audioCapture?.helperUnavailable(child);
    safety.invalidate();
  }

  function onError(error: Error, child: ChildProcess) {
    audioCapture?.helperUnavailable(child);
    safety.invalidate();
    noteFailedStart(error);
    onLost(child, 'Output helper failed to start.');
  }

  function onExit(exit: HelperExit) {
    const { child, exitCode, signalCode } = exit;
    audioCapture?.helperUnavailable(child, true);
    safety.invalidate();
    if (!isDesired()) lifecycle.beginShutdown();
    const detail = signalCode ? `signal ${signalCode}` : `code ${exitCode ?? 0}`;
    const wasUnexpected = lifecycle.noteChildExit(`Output helper exited unexpectedly (${detail}).`);
    if (wasUnexpected) logUnexpectedExit(exit, detail);
    onLost(child, 'Output helper exited.');
    publishStatus();
    scheduleRecovery();
  }

  const isRecoveryDue = () => !disposed && isDesired() && hasSource();

  function scheduleRecovery() {
    if (recovery || !isRecoveryDue()) return;
    earlyEnds = hasDrawn || performance.now() - spawnedAtMs >= STEADY_LIFE_MS ? 0 : earlyEnds + 1;
    // What ends one helper may end each: the first is replaced at once, the others ever later.
    const delayMs =
      earlyEnds < 2 ? recoveryDelayMs : Math.min(500 * 2 ** (earlyEnds - 1), LONGEST_RECOVERY_DELAY_MS);
    recovery = setTimeout(() => {
      recovery = undefined;
      if (!isRecoveryDue() || childProcess.getChild()) return;
      lifecycle.scheduleRecovery();
      detach(ensureChild({ isRecovery: true }));
      // With a new one on its way, the last one's failure is no longer news.
      publishStatus();
    }, delayMs);
  }

  async function shutdown() {
    const generation = lifecycle.beginShutdown();
    if (childProcess.getChild()) await safety.shutdownHelper();
    lifecycle.completeShutdown(generation);
  }

  async function replaceHelper(policy: OutputReplaySourceReplayPolicy) {
    const generation = lifecycle.beginRestart();
    if (generation === null) throw new Error('Output helper lifecycle cannot restart now.');
    const former = childProcess.getChild();
    if (former) {
      await safety.shutdownHelper();
      childProcess.clearChild(former);
    }
    lifecycle.completeShutdown(generation);
    lifecycle.clearFailureReason();
    nextReplayPolicy = policy;
    return (await ensureChild()).pid ?? null;
  }

  return {
    ensureChild,
    startDetached: () => detach(ensureChild()),
    handleReady(ready, child) {
      const versions = Object.entries(OUTPUT_HELPER_VERSIONS) as [keyof typeof OUTPUT_HELPER_VERSIONS, 2][];
      if (versions.some(([name, version]) => ready[name] !== version)) {
        lifecycle.noteSpawnFailure(VERSION_MISMATCH);
        onLost(child, VERSION_MISMATCH);
        publishStatus();
        return;
      }
      if (!lifecycle.resolveReady(child)) return;
      safety.sendContext();
      const policy = nextReplayPolicy;
      nextReplayPolicy = 'restore-cached-source-state';
      detach(onReady(child, policy));
    },
    async restart(policy = 'restore-cached-source-state') {
      const previousPid = childProcess.getChild()?.pid ?? null;
      const helperDemandWanted = isDesired();
      const result = { previousPid, helperDemandWanted };
      const isRunning = () => childProcess.getChild() !== null;
      if (!helperDemandWanted) {
        const error = 'Output helper session is not currently desired.';
        return { ok: false, ...result, nextPid: null, helperRunning: isRunning(), error };
      }
      safety.invalidate();
      try {
        const nextPid = await replaceHelper(policy);
        return { ok: true, ...result, nextPid, helperRunning: isRunning() };
      } catch (error) {
        const failure = readErrorMessage(error);
        return { ok: false, ...result, nextPid: null, helperRunning: isRunning(), error: failure };
      } finally {
        nextReplayPolicy = 'restore-cached-source-state';
        publishStatus();
      }
    },
    noteProgram: () => void (hasDrawn = true),
    shutdown,
    async dispose() {
      disposed = true;
      safety.dispose();
      cancelRecovery();
      try {
        await shutdown();
      } finally {
        lifecycle.dispose();
      }
    },
  };
}

async function logUnexpectedExit({ readOutputTail }: HelperExit, exitDetail: string) {
  const { stdout, stderr } = await readOutputTail();
  console.warn('[Tessel output][helper-exit]', {
    exitDetail,
    stderrTail: stderr.trim() || null,
    stdoutTail: stdout.trim() || null,
  });
}
