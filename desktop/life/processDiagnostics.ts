import { readErrorMessage } from '#engine';
import type { ProcessGoneDetails } from '#shell';

const CHILD_PROCESS_GONE_DETAIL_FIELDS = ['type', 'reason', 'exitCode', 'name', 'serviceName'];

let installed = false;

/**
 * Leaves a trace of what nobody handled. An uncaught exception still ends the process; a rejection never does,
 * since a failed side task must not take a show down.
 */
export function installProcessCrashDiagnostics(): void {
  if (installed) return;
  installed = true;
  process.on('uncaughtExceptionMonitor', (error, origin) =>
    console.error('[uncaught-exception]', origin, describe(error)),
  );
  process.on('unhandledRejection', (reason) => console.error('[unhandled-rejection]', describe(reason)));
}

/** Stacks begin with the message, but thrown texts have none. */
function describe(error: unknown) {
  return (error instanceof Error && error.stack) || readErrorMessage(error);
}

export function logChildProcessGone(details: ProcessGoneDetails): void {
  console.error('[child-process-gone]', JSON.stringify(details, CHILD_PROCESS_GONE_DETAIL_FIELDS));
}
