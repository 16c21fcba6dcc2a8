import { isRecord } from '#engine';
import { OUTPUT_AUTHORITATIVE_BOOTSTRAP_MESSAGE_TYPE } from '#shared';
import { createSerialWorkQueue } from '../../../life/serialWorkQueue';
import type { OutputLifecycleState } from './orchestrationState';
import type { RunUnsafeOutputWork } from './updateWorkSafety';

const LIVE_START = 'live-input:start';

/** The live input that a message brings about, if it does. */
function readLiveStart(message: unknown): { requestId: unknown; bootstrap: boolean } | null {
  if (!isRecord(message) || !isRecord(message.payload)) return null;
  const { liveInput, commandType, requestId } = message.payload;
  const bootstrap = message.type === OUTPUT_AUTHORITATIVE_BOOTSTRAP_MESSAGE_TYPE;
  const startsLive =
    commandType === LIVE_START || (bootstrap && isRecord(liveInput) && liveInput.desiredActive === true);
  return startsLive ? { requestId, bootstrap } : null;
}

/** Passes on what the main window says. Going live waits for permission, and nothing said later overtakes it. */
export interface SourceMessages {
  /** Another page speaks from now on, or none: what the last one said is not wanted any more. */
  reset(): void;
  post(message: unknown): void;
}

export function createSourceMessages({
  deliver,
  runUnsafeOutputWork,
  beginSourceLiveTransition,
}: {
  deliver(message: unknown): void;
  runUnsafeOutputWork: RunUnsafeOutputWork;
  beginSourceLiveTransition: OutputLifecycleState['beginSourceLiveTransition'];
}): SourceMessages {
  const queue = createSerialWorkQueue();
  let waiting = 0;
  let source = 0;

  return {
    reset() {
      source++;
    },
    post(message) {
      const start = readLiveStart(message);
      if (!start && waiting === 0) return deliver(message);
      const own = source;
      const isCurrent = () => source === own;
      const startLive = () => {
        beginSourceLiveTransition(start!.requestId, start!);
        deliver(message);
      };
      waiting++;
      queue
        .enqueue(() => {
          if (!isCurrent()) return;
          return start ? runUnsafeOutputWork(startLive, { isCurrent }) : deliver(message);
        })
        // Only a main process that is gone refuses for good.
        .catch(() => {})
        .finally(() => waiting--);
    },
  };
}
