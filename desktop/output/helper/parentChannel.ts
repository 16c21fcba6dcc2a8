import {
  type MessageFromOutputHelper,
  type MessageToOutputHelper,
  OUTPUT_HELPER_MESSAGE_TYPES,
} from '#shared';
import { createHelperLineReader, serializeOutputHelperStdioMessage } from '../wire/helperLines';
import { createPendingRequests } from '../wire/pendingRequests';

const UNAVAILABLE = { ok: false, error: 'Helper parent channel is unavailable.' };

/**
 * The helper's one line to the process that started it. Until it is opened, and once it is lost, nothing is sent and
 * nothing waits.
 */
export interface ParentChannel {
  /** `onLost` comes once, when the parent can't be reached any more. */
  open(handlers: { onMessage(message: MessageToOutputHelper): void; onLost(): void }): void;
  /** False when the message can't have gone. */
  send(message: MessageFromOutputHelper): boolean;
  /** Asks the parent for something. Without a line, the answer says so. */
  invoke(command: string, payload?: unknown): Promise<unknown>;
  /** Takes the parent's answer to such a request. */
  settle(requestId: unknown, error: string | null, result: unknown): void;
}

/** What the line needs of the process that it belongs to. */
export type HelperProcessStreams = Pick<NodeJS.Process, 'send' | 'connected' | 'on' | 'stdin' | 'stdout'>;

/** Whether the parent has given this process a message channel of its own, beside the standard streams. */
export function canUseHelperProcessIpc(own: Pick<HelperProcessStreams, 'send' | 'connected'>): boolean {
  return typeof own.send === 'function' && own.connected;
}

const isClosedStream = ({ code }: NodeJS.ErrnoException) =>
  code === 'EPIPE' || code === 'ERR_STREAM_DESTROYED';

export function createParentChannel(own: HelperProcessStreams = process): ParentChannel {
  const structured = canUseHelperProcessIpc(own);
  const requests = createPendingRequests();
  let lose: (() => void) | null = null;

  function write(message: MessageFromOutputHelper): boolean {
    if (structured) {
      own.send!(message, undefined, undefined, (error) => {
        if (error) lose?.();
      });
      return true;
    }
    if (!own.stdout.writable) return false;
    own.stdout.write(serializeOutputHelperStdioMessage(message));
    return true;
  }

  function send(message: MessageFromOutputHelper) {
    if (!lose) return false;
    try {
      return write(message);
    } catch {
      lose();
      return false;
    }
  }

  return {
    open({ onMessage, onLost }) {
      lose = () => {
        lose = null;
        requests.rejectAll('Helper parent channel closed.');
        onLost();
      };
      if (structured) {
        own.on('message', (message) => onMessage(message as MessageToOutputHelper));
        own.on('disconnect', () => lose?.());
        return;
      }
      own.stdout.on('error', (error) => {
        if (isClosedStream(error)) lose?.();
      });
      own.stdin.setEncoding('utf8');
      own.stdin.on(
        'data',
        createHelperLineReader((message) => onMessage(message as MessageToOutputHelper)),
      );
      own.stdin.on('end', () => lose?.());
    },
    send,
    invoke: (command, payload = null) =>
      requests.ask((requestId) =>
        send({ type: OUTPUT_HELPER_MESSAGE_TYPES.parentInvoke, requestId, command, payload }),
      ) ?? Promise.resolve(UNAVAILABLE),
    settle(requestId, error, result) {
      requests.settle(requestId, error ? new Error(error) : null, result ?? null);
    },
  };
}
