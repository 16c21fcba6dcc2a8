import type { PowerMonitor } from '#shell';

/** The phases of the program output that a sleeping computer interrupts. */
const RESUME_RECOVERY_PHASES: readonly string[] = ['live', 'transitioning-live', 'recovering'];

/** What this service reads of the program output's status. */
interface ResumableOutputStatus {
  readonly helperRunning?: unknown;
  readonly externalHelperSessionRequested?: unknown;
  readonly diagnostics?: { readonly runtime?: { readonly orchestrationPhase?: unknown } | null } | null;
}

/** The program output as it was when the computer went to sleep. */
interface InterruptedOutputSnapshot {
  readonly phase: string | null;
  readonly helperRunning: boolean;
  readonly externalHelperSessionRequested: boolean;
}

/** The program output, as far as it has to come back after a sleep. */
export interface ResumableOutput {
  getOutputStatus(): ResumableOutputStatus | null;
  recoverAfterSystemResume?(request: {
    reason: 'system-resume';
    interruptedOutput: InterruptedOutputSnapshot;
  }): unknown;
}

export function readOrchestrationPhase(status: ResumableOutputStatus | null): string | null {
  const phase = status?.diagnostics?.runtime?.orchestrationPhase;
  return typeof phase === 'string' ? phase : null;
}

function shouldRecoverAfterResume(status: ResumableOutputStatus | null): boolean {
  return RESUME_RECOVERY_PHASES.includes(readOrchestrationPhase(status) ?? '');
}

function createInterruptedOutputSnapshot(status: ResumableOutputStatus | null): InterruptedOutputSnapshot {
  return {
    phase: readOrchestrationPhase(status),
    helperRunning: status?.helperRunning === true,
    externalHelperSessionRequested: status?.externalHelperSessionRequested === true,
  };
}

/** Brings a live output back, once, after the computer has slept. */
export function createPowerMonitorRuntime({
  powerMonitor,
  getOutputController,
  onRecoveryError = (error) => console.warn('[desktop-power] resume recovery failed', error),
}: {
  powerMonitor: PowerMonitor;
  getOutputController(): ResumableOutput | null;
  onRecoveryError?(error: unknown): void;
}): { dispose(): void } {
  let interrupted: InterruptedOutputSnapshot | null = null;
  let recovering = false;

  function readStatus() {
    try {
      return getOutputController()?.getOutputStatus() ?? null;
    } catch {
      return null;
    }
  }

  function handleSuspend() {
    const status = readStatus();
    interrupted = shouldRecoverAfterResume(status) ? createInterruptedOutputSnapshot(status) : null;
  }

  async function handleResume() {
    if (!interrupted || recovering) return;
    const interruptedOutput = interrupted;
    interrupted = null;
    recovering = true;
    try {
      await getOutputController()?.recoverAfterSystemResume?.({ reason: 'system-resume', interruptedOutput });
    } catch (error) {
      onRecoveryError(error);
    } finally {
      recovering = false;
    }
  }

  powerMonitor.on('suspend', handleSuspend);
  powerMonitor.on('resume', handleResume);
  return {
    dispose() {
      interrupted = null;
      powerMonitor.off('suspend', handleSuspend);
      powerMonitor.off('resume', handleResume);
    },
  };
}
