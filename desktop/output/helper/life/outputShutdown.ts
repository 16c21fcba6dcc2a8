/*
 * Ends the output once and tells how far that has come. The state moves from open through
 * disposing to disposed and never back, and the first `dispose` stores the promise that later
 * calls receive. `runEveryStep` is independent of the gate.
 */
import { notifyMirrorObserver } from '#shared';
import type { RunUnsafeOutputWork } from './helperUpdateWorkSafety';

/** The one door through which the output ends. */
export interface OutputShutdownGate {
  /** Every call shares the one end, and how it went. */
  dispose(): Promise<void>;
  isShuttingDown(): boolean;
  isDisposing(): boolean;
  isDisposed(): boolean;
}

export function createOutputShutdownGate({
  closeOutputConfiguration,
  disposeRuntime,
  runUnsafeOutputWork,
  emitStatusChange,
}: {
  closeOutputConfiguration(): Promise<void>;
  disposeRuntime(): Promise<void>;
  runUnsafeOutputWork: RunUnsafeOutputWork;
  emitStatusChange(): void;
}): OutputShutdownGate {
  let state: 'open' | 'disposing' | 'disposed' = 'open';
  let ending: Promise<void> | null = null;

  async function end() {
    // Started outside the unsafe work, so that closing begins at once, even if that work has to
    // wait.
    const closed = closeOutputConfiguration();
    try {
      await runUnsafeOutputWork(async () => {
        // Waits without throwing, so that a failed close doesn't keep the runtime from being
        // disposed of. Awaiting `closed` again afterwards passes the failure on.
        await Promise.allSettled([closed]);
        await disposeRuntime();
        await closed;
      });
    } finally {
      // Reached after a failure too: disposed means that the end is over, not that it went well.
      state = 'disposed';
      notifyMirrorObserver(emitStatusChange);
    }
  }

  return {
    dispose() {
      if (!ending) {
        state = 'disposing';
        ending = end();
        notifyMirrorObserver(emitStatusChange);
      }
      return ending;
    },
    isShuttingDown: () => state !== 'open',
    isDisposing: () => state === 'disposing',
    isDisposed: () => state === 'disposed',
  };
}

/** Takes every step, also after one that fails, and then fails as they did. */
export async function runEveryStep(steps: readonly (() => unknown)[]): Promise<void> {
  const failures: unknown[] = [];
  for (const step of steps) {
    try {
      await step();
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length > 1) throw new AggregateError(failures, 'Output cleanup failed.');
  if (failures.length === 1) throw failures[0];
}
