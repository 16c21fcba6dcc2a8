import { isRecord } from '#engine';
import { OUTPUT_AUTHORITATIVE_BOOTSTRAP_MESSAGE_TYPE } from '#shared';
import { createSerialWorkQueue } from '../../../life/serialWorkQueue';
import type { RunUnsafeOutputWork } from './helperUpdateWorkSafety';
import type { OutputLifecycleState } from './orchestrationState';

/** Whether the command wants the show live. */
const LIVE_COMMANDS: ReadonlyMap<unknown, boolean> = new Map([
  ['live-input:start', true],
  ['live-input:stop', false],
]);

/** Whether a message wants the show live or at rest; null when it says neither. */
function readLiveWish(message: unknown) {
  if (!isRecord(message) || !isRecord(message.payload)) return null;
  const { liveInput, commandType, requestId } = message.payload;
  const bootstrap = message.type === OUTPUT_AUTHORITATIVE_BOOTSTRAP_MESSAGE_TYPE;
  const isLive = bootstrap
    ? isRecord(liveInput) && liveInput.desiredActive === true
    : LIVE_COMMANDS.get(commandType);
  return isLive === undefined ? null : { isLive, requestId, bootstrap };
}

/** Passes on what the main window says. Going live waits for permission, and nothing said later overtakes it. */
interface SourceMessages {
  /** Another page speaks from now on, or none: what the last one said is not wanted any more. */
  reset(): void;
  post(message: unknown): void;
}

export function createSourceMessages({
  deliver,
  runUnsafeOutputWork,
  beginSourceLiveTransition,
  withdrawSourceLiveTransition,
}: {
  deliver(message: unknown): void;
  runUnsafeOutputWork: RunUnsafeOutputWork;
  beginSourceLiveTransition: OutputLifecycleState['beginSourceLiveTransition'];
  withdrawSourceLiveTransition: OutputLifecycleState['withdrawSourceLiveTransition'];
}): SourceMessages {
  const queue = createSerialWorkQueue();
  let waiting = 0;
  let source = 0;

  return {
    reset() {
      source++;
    },
    post(message) {
      const wish = readLiveWish(message);
      const pass = () => {
        if (wish?.isLive) beginSourceLiveTransition(wish.requestId, wish);
        else if (wish) withdrawSourceLiveTransition();
        deliver(message);
      };
      if (!wish?.isLive && waiting === 0) return pass();
      const own = source;
      const isCurrent = () => source === own;
      waiting++;
      queue
        .enqueue(() => {
          if (!isCurrent()) return;
          return wish?.isLive ? runUnsafeOutputWork(pass, { isCurrent }) : pass();
        })
        // Only a main process that is gone refuses for good.
        .catch(() => {})
        .finally(() => waiting--);
    },
  };
}
