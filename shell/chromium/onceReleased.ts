import { setTimeout } from 'node:timers/promises';

const PATIENCE_MS = 2000;
const PAUSE_MS = 20;

/** On Windows nobody can move or remove a file that another program has open, as virus scanners do with each new one. */
function mayBeReleased(error: unknown, sinceMs: number): boolean {
  const { code = '' } = error as NodeJS.ErrnoException;
  const isHeld = process.platform === 'win32' && ['EPERM', 'EACCES', 'EBUSY'].includes(code);
  return isHeld && performance.now() - sinceMs < PATIENCE_MS;
}

/** Moves, replaces or removes a file, again for as long as somebody else may only be looking at it. */
export async function onceReleased<Result>(work: () => Promise<Result>): Promise<Result> {
  for (const startedAt = performance.now(); ; await setTimeout(PAUSE_MS)) {
    try {
      return await work();
    } catch (error) {
      if (!mayBeReleased(error, startedAt)) throw error;
    }
  }
}

/** The same for those who must have done it in this very turn. */
export function onceReleasedSync<Result>(work: () => Result): Result {
  const pause = new Int32Array(new SharedArrayBuffer(4));
  for (const startedAt = performance.now(); ; Atomics.wait(pause, 0, 0, PAUSE_MS)) {
    try {
      return work();
    } catch (error) {
      if (!mayBeReleased(error, startedAt)) throw error;
    }
  }
}
