import { captureRendererException } from './crashReporting';

const WINDOW_MS = 60_000;
const MOST_IN_A_WINDOW = 5;

/** What is known of a renderer's failure; whoever reports it tells what it knows. */
interface ReportedRendererFailure {
  readonly surface: string;
  readonly api?: string | null;
  readonly type?: string | null;
  readonly reason?: string | null;
  readonly recoveryAction?: string;
  readonly recoveryAttempt?: number;
  readonly rendererGeneration?: number;
}

/** Passes on each failure once, and few of them: a GPU that fails with every frame would fill the server. */
export function createRendererFailureReporter({
  capture = captureRendererException,
  now = Date.now,
}: {
  capture?: typeof captureRendererException;
  now?: () => number;
} = {}): (error: unknown, failure: ReportedRendererFailure) => void {
  const seen = new WeakSet<object>();
  let openedAt = Number.NaN;
  let count = 0;
  return (error, failure) => {
    if (typeof error === 'object' && error !== null) {
      if (seen.has(error)) return;
      seen.add(error);
    }
    const at = now();
    if (!(at >= openedAt && at - openedAt < WINDOW_MS)) {
      openedAt = at;
      count = 0;
    }
    if (count >= MOST_IN_A_WINDOW) return;
    count += 1;
    const { surface, api, type, reason, recoveryAction, recoveryAttempt, rendererGeneration } = failure;
    capture(error, {
      contexts: {
        renderer: { surface, api, type, reason, recoveryAction, recoveryAttempt, rendererGeneration },
      },
      tags: { 'renderer.surface': surface, 'renderer.recovery_action': recoveryAction },
    });
  };
}

export const reportRendererFailure = createRendererFailureReporter();
