import {
  normalizeProgramOutputSelection,
  type OutputDisplayRecord,
  type OutputStatus,
  readRecord,
} from '#shared';

/** What took the program off its display: somebody unplugged it, or this window came to lie there. */
type DisplayLossReason = 'display-removed' | 'operator-window';
/** Since then a display has come: the program waits there for somebody to send it. */
export type DisplayLoss = DisplayLossReason | 'display-back';

function findDisplayLoss(status: OutputStatus | null): DisplayLossReason | null {
  const { destination } = normalizeProgramOutputSelection(status?.programOutput);
  const revoked = readRecord(status?.diagnostics?.operatorTopology?.lastRevokedDirectDisplay);
  return destination === 'off' && revoked?.wasEnabled === true ? (revoked.reason as DisplayLossReason) : null;
}

/** Tells of a loss to the first show that is on air without its display. To the next it is no news. */
export function createDisplayLossReader() {
  let show: number | null = null;
  /** The displays that have been there since. The lost one may come back under another number. */
  let remaining: readonly number[] | null = null;
  return (
    status: OutputStatus | null,
    liveRequestId: number | null,
    availableDisplays: readonly OutputDisplayRecord[],
  ): DisplayLoss | null => {
    const loss = findDisplayLoss(status);
    const available = availableDisplays.map(({ id }) => id);
    remaining = loss && (remaining ?? available).filter((id) => available.includes(id));
    show = loss && (show ?? liveRequestId);
    if (liveRequestId === null || show !== liveRequestId) return null;
    return available.every((id) => remaining?.includes(id)) ? loss : 'display-back';
  };
}
