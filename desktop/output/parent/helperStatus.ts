import type { ChildProcess } from 'node:child_process';
import {
  buildOutputAuthoritativeSessionSnapshot,
  type HelperDemand,
  hasTransportOutput,
  type OutputDiagnostics,
  type OutputStatus,
} from '#shared';
import type { HelperLifecycleRuntime } from './helperLifecycle';

/** Lays what the main process knows of its helper over what the helper says of itself. */
export interface HelperStatusRuntime {
  /** The last status, while it still speaks of the helper that there is. */
  getLatestStatus(): OutputStatus | null;
  /** Publishes a helper's status or, without one, the last; null stands for no helper at all. */
  emitStatus(status?: OutputStatus | null): OutputStatus;
  /** Asks the helper, when there should be one. */
  getOutputStatus(): Promise<OutputStatus>;
}

interface HelperStatusOptions {
  readonly lifecycle: Pick<HelperLifecycleRuntime, 'getSnapshot' | 'hasLatchedFailure'>;
  getChild(): ChildProcess | null;
  isHelperSilent(): boolean;
  getSourceTransportKind(): string | null;
  /** What to show while no helper says anything. */
  getIdleStatus(): OutputStatus;
  getProgramMonitorState(): OutputDiagnostics['programMonitor'];
  onStatusChange(status: OutputStatus): void;
  requestStatus(): Promise<OutputStatus>;
  readonly now?: () => number;
}

export function createHelperStatusRuntime({
  lifecycle,
  getChild,
  isHelperSilent,
  getSourceTransportKind,
  getIdleStatus,
  getProgramMonitorState,
  onStatusChange,
  requestStatus,
  now = Date.now,
}: HelperStatusOptions): HelperStatusRuntime {
  let latest: OutputStatus | null = null;
  let demand: HelperDemand = { ...readDemand(), lastTransitionAt: null };

  function readDemand() {
    const { desired, phase, generation } = lifecycle.getSnapshot();
    const child = getChild();
    const answers = !isHelperSilent();
    return {
      wanted: desired,
      actual: child !== null,
      actualPid: child?.pid ?? null,
      answers,
      phase,
      generation,
    };
  }

  function updateDemand() {
    const next = readDemand();
    const hasChanged = (Object.keys(next) as (keyof typeof next)[]).some((key) => next[key] !== demand[key]);
    if (hasChanged) demand = { ...next, lastTransitionAt: now() };
    return demand;
  }

  /** What a wanted helper that isn't there makes of any status. */
  function readFailure(helperRunning: boolean) {
    if (!lifecycle.hasLatchedFailure()) return null;
    const error =
      lifecycle.getSnapshot().failureReason ??
      (helperRunning ? 'Output helper is unavailable.' : 'Output helper exited.');
    return {
      sessionKind: 'external-helper',
      authoritativeSessionMode: 'external-helper',
      externalHelperSessionRequested: true,
      failureReason: error,
      error,
    } as const;
  }

  function compose(given: OutputStatus | null): OutputStatus {
    const helperDemand = updateDemand();
    const { wanted, actual: helperRunning } = helperDemand;
    const status = (wanted && given) || getIdleStatus();
    const composed = {
      ...status,
      transportKind: getSourceTransportKind() ?? status.transportKind ?? 'port',
      pathKind: wanted ? 'external-helper' : null,
      helperRunning,
      fallbackActive: false,
      renderMode: hasTransportOutput(status) ? 'program-monitor' : (status.renderMode ?? 'local-gpu-preview'),
      ...readFailure(helperRunning),
    };
    return {
      ...composed,
      diagnostics: {
        ...status.diagnostics,
        programMonitor: getProgramMonitorState(),
        helperDemand,
        authoritativeSession: buildOutputAuthoritativeSessionSnapshot({
          ...composed,
          externalHelperSessionRequested: wanted,
          runsInHelperProcess: helperRunning,
        }),
      },
    };
  }

  function getLatestStatus() {
    const { generation, actual } = latest?.diagnostics?.helperDemand ?? {};
    const isOfThisHelper =
      generation === lifecycle.getSnapshot().generation && actual === (getChild() !== null);
    return isOfThisHelper ? latest : null;
  }

  function emitStatus(status = getLatestStatus()) {
    latest = compose(status);
    onStatusChange(latest);
    return latest;
  }

  return {
    getLatestStatus,
    emitStatus,
    async getOutputStatus() {
      if (lifecycle.hasLatchedFailure()) return emitStatus();
      return emitStatus(lifecycle.getSnapshot().desired ? await requestStatus() : null);
    },
  };
}
