import {
  buildOutputStatusSignature,
  notifyMirrorObserver,
  type OutputDiagnostics,
  type OutputOrchestrationPhase,
  type OutputStatus,
} from '#shared';

/** The status without what explains it: cheap enough for every frame. */
export type OutputControlStatus = Omit<OutputStatus, 'diagnostics'>;

/** How often the status was published, and when last, for those who wonder whether anybody still speaks. */
export interface StatusHeartbeat {
  readonly statusHeartbeatSequence: number;
  /** Wall clock. */
  readonly lastStatusHeartbeatAtMs: number | null;
}

interface OutputStatusPublisherOptions {
  getControlStatus(): OutputControlStatus;
  /** Stands among the figures, but the display's sleep depends on it. */
  getOrchestrationPhase(): OutputOrchestrationPhase;
  /** A few hundred figures. */
  getDiagnostics(control: OutputControlStatus): OutputDiagnostics;
  onStatusChange?(status: OutputStatus): void;
  now?(): number;
  readonly diagnosticsIntervalMs?: number;
}

/**
 * Decides whether a change is worth telling. What people see goes out at once; counters and times follow along, or
 * go out by themselves after a while. There is no timer: an output that does nothing says nothing.
 */
interface OutputStatusPublisher {
  emitStatusChange(): void;
  getStatusHeartbeat(): StatusHeartbeat;
}

const HEARTBEAT = new Set(['statusHeartbeatSequence', 'lastStatusHeartbeatAtMs']);

export function createOutputStatusPublishRuntime({
  getControlStatus,
  getOrchestrationPhase,
  getDiagnostics,
  onStatusChange,
  now = () => performance.now(),
  diagnosticsIntervalMs = 500,
}: OutputStatusPublisherOptions): OutputStatusPublisher {
  let lastControl = '';
  let lastDiagnostics = '';
  let lastSampleAt = Number.NEGATIVE_INFINITY;
  let heartbeat: StatusHeartbeat = { statusHeartbeatSequence: 0, lastStatusHeartbeatAtMs: null };

  return {
    emitStatusChange() {
      const status = getControlStatus();
      const control = getOrchestrationPhase() + buildOutputStatusSignature(status);
      const isNews = control !== lastControl;
      const sampledAt = now();
      if (!isNews && sampledAt - lastSampleAt < diagnosticsIntervalMs) return;
      lastSampleAt = sampledAt;
      const diagnostics = getDiagnostics(status);
      const figures = JSON.stringify(diagnostics, (field, value) =>
        HEARTBEAT.has(field) ? undefined : value,
      );
      if (!isNews && figures === lastDiagnostics) return;

      lastControl = control;
      lastDiagnostics = figures;
      heartbeat = {
        statusHeartbeatSequence: heartbeat.statusHeartbeatSequence + 1,
        lastStatusHeartbeatAtMs: Date.now(),
      };
      notifyMirrorObserver(onStatusChange, { ...status, diagnostics });
    },
    getStatusHeartbeat: () => heartbeat,
  };
}
