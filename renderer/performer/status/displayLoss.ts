import { normalizeProgramOutputSelection, type OutputStatus, readRecord } from '#shared';

/** What took the program off its display: somebody unplugged it, or this window came to lie there. */
export type DisplayLoss = 'display-removed' | 'operator-window';

function findDisplayLoss(status: OutputStatus | null): DisplayLoss | null {
  const { destination } = normalizeProgramOutputSelection(status?.programOutput);
  const revoked = readRecord(status?.diagnostics?.operatorTopology?.lastRevokedDirectDisplay);
  return destination === 'off' && revoked?.wasEnabled === true ? (revoked.reason as DisplayLoss) : null;
}

/** Tells of a loss to the first show that is on air without its display. To the next it is no news. */
export function createDisplayLossReader() {
  let show: number | null = null;
  return (status: OutputStatus | null, liveRequestId: number | null): DisplayLoss | null => {
    const loss = findDisplayLoss(status);
    show = loss && (show ?? liveRequestId);
    return liveRequestId !== null && show === liveRequestId ? loss : null;
  };
}
