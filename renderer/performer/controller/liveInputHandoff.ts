import { acceptConcreteAuthoritativeStatus, type ReportedAuthoritativeStatus } from '#shared';
import type { LiveInputActions } from '../audio/performerAudio';
import type { LiveInputHandoff } from './outputState';

export interface HandoffSituation {
  readonly handoff: LiveInputHandoff | null;
  /** The stage is ours to lead, and nothing is being moved. */
  readonly isLeading: boolean;
  /** The stage session behind the sink in use. */
  readonly sinkSessionId: string | null;
  readonly stageStatus: ReportedAuthoritativeStatus | null;
}

/**
 * Gives this window's running input to the stage. Two programs can't always hear one device, so it is stopped here
 * first; should anything change meanwhile, the input stays off, and the operator starts it again.
 */
export function createLiveInputHandoff({
  readSituation,
  stopLocalInput,
  startLiveInput,
  onEnd,
}: {
  readonly readSituation: () => HandoffSituation;
  readonly stopLocalInput: () => Promise<{ readonly isLiveInputActive: boolean }>;
  readonly startLiveInput: LiveInputActions['startLiveInput'];
  /** Hears whether the input now runs on the stage, or is about to. */
  readonly onEnd: (handoff: LiveInputHandoff, isTaken: boolean) => void;
}): (situation: HandoffSituation) => void {
  let started: LiveInputHandoff | null = null;

  async function handOver(handoff: LiveInputHandoff, sinkSessionId: string): Promise<boolean> {
    const { isLiveInputActive } = await stopLocalInput();
    if (isLiveInputActive) throw new Error('Local capture did not stop for output handoff');
    const now = readSituation();
    const isUnchanged =
      now.handoff === handoff &&
      now.isLeading &&
      now.sinkSessionId === sinkSessionId &&
      now.stageStatus?.sinkSessionId === sinkSessionId &&
      now.stageStatus.authoritativeReady;
    if (!isUnchanged) return false;
    const { requestedLiveInputSelection } = handoff;
    return (await startLiveInput({ requestedLiveInputSelection })) !== null;
  }

  return ({ handoff, isLeading, sinkSessionId, stageStatus }) => {
    const status = acceptConcreteAuthoritativeStatus(stageStatus);
    if (!handoff || !isLeading || !sinkSessionId || status?.sinkSessionId !== sinkSessionId) return;
    if (!status.bootstrapApplied || !status.authoritativeReady) return;
    const { phase, requestId } = status.canonicalLive;
    if (phase === 'starting' || phase === 'live') onEnd(handoff, true);
    if (phase !== 'idle' || requestId !== null || started === handoff) return;
    started = handoff;
    handOver(handoff, sinkSessionId)
      .catch(() => false)
      .then((isTaken) => onEnd(handoff, isTaken));
  };
}
