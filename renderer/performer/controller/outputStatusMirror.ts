import { buildOutputStatusSignature, type OutputStatus } from '#shared';
import type { StatusMirrorDiagnostics } from '../status/outputStatusProjection';

/** Takes every status that comes, and tells only of those that say something new. */
interface OutputStatusMirror {
  receive(status: OutputStatus | null): void;
  /** The newest one, news or not. */
  readLatest(): OutputStatus | null;
}

export function createOutputStatusMirror({
  onStatusReceived,
  onNews,
}: {
  readonly onStatusReceived: (status: OutputStatus | null) => void;
  readonly onNews: (status: OutputStatus | null, diagnostics: StatusMirrorDiagnostics) => void;
}): OutputStatusMirror {
  let latest: OutputStatus | null = null;
  let lastSignature: string | null = null;
  let diagnostics: StatusMirrorDiagnostics = { statusReceivedSequence: 0, lastStatusReceivedAtMs: null };
  return {
    receive(status) {
      latest = status;
      onStatusReceived(status);
      const signature = status && buildOutputStatusSignature(status);
      if (signature !== null && signature === lastSignature) return;
      lastSignature = signature;
      if (status) {
        const statusReceivedSequence = diagnostics.statusReceivedSequence + 1;
        diagnostics = { statusReceivedSequence, lastStatusReceivedAtMs: Date.now() };
      }
      onNews(status, diagnostics);
    },
    readLatest: () => latest,
  };
}
