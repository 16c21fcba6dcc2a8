import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { isPositiveProtocolInteger, isRecord } from '#engine';
import { type CaptureUtilityCommand, type CaptureUtilityEvent, createCaptureError } from '#shared';
import type { Port } from '#shell';
import type { CaptureUtilityHandle } from './captureUtilityHandle';
import { isStillOurs } from './isStillOurs';

const EXIT_POLL_MS = 100;
const MAX_TOKEN_LENGTH = 256;

type CommandBody = CaptureUtilityCommand extends infer Command
  ? Command extends CaptureUtilityCommand
    ? Omit<Command, 'instanceId' | 'leaseId'>
    : never
  : never;

/** A port that stays in the helper, where a ticket names it. */
type RemotePort = Pick<Port, 'close'>;

export interface RemoteCaptureUtility extends CaptureUtilityHandle {
  remotePort(token: unknown): RemotePort;
  handle(event: CaptureUtilityEvent): void;
  /** Its helper can't be reached any more. */
  disconnect(): void;
}

/** A capture utility that an output helper holds, as if it ran beside this process. */
export function createRemoteAudioCaptureUtility({
  leaseId,
  isHelperAlive,
  send,
}: {
  readonly leaseId: string;
  isHelperAlive(): boolean;
  /** False when the helper can't have got it. */
  send(command: CaptureUtilityCommand): boolean;
}): RemoteCaptureUtility {
  const instanceId = randomUUID();
  const events = new EventEmitter();
  const tokens = new Map<unknown, string>();
  let pid: number | undefined;
  let hasExited = false;
  let isDisconnected = false;
  let poll: ReturnType<typeof setInterval> | undefined;

  const tell = (body: CommandBody) =>
    !hasExited && !isDisconnected && send({ ...body, instanceId, leaseId } as CaptureUtilityCommand);
  function command(body: CommandBody): void {
    if (!tell(body)) throw createCaptureError('helper-disconnected');
  }

  function end(): void {
    if (hasExited) return;
    hasExited = true;
    clearInterval(poll);
    events.emit('exit');
  }

  function disconnect(): void {
    if (isDisconnected || hasExited) return;
    isDisconnected = true;
    const event = { phase: 'faulted', reason: 'helper-disconnected' };
    events.emit('message', { version: 1, leaseId, type: 'event', event });
    poll = setInterval(() => {
      // A utility that was never heard of ends with its helper.
      if (pid === undefined ? !isHelperAlive() : !isStillOurs(pid)) end();
    }, EXIT_POLL_MS);
  }

  setImmediate(() => {
    if (!tell({ type: 'spawn' })) disconnect();
  });

  return {
    get pid() {
      return pid;
    },
    on: (name: string, listener: (message: unknown) => void) => events.on(name, listener),
    off: (name: string, listener: (message: unknown) => void) => events.off(name, listener),
    postMessage(message, ports = []) {
      const { leaseId: named, type } = isRecord(message) ? message : {};
      if (named !== leaseId) throw createCaptureError('stale-lease');
      if (ports.length === 0) return command({ type: 'post', message: message as object });
      const token = tokens.get(ports[0]);
      if (ports.length > 1 || type !== 'prepare' || token === undefined)
        throw createCaptureError('invalid-port');
      tokens.delete(ports[0]);
      command({ type: 'post', message: message as object, token });
    },
    kill: () => tell({ type: 'kill' }),
    remotePort(token) {
      if (typeof token !== 'string' || token === '' || token.length > MAX_TOKEN_LENGTH)
        throw createCaptureError('invalid-port');
      let isClosed = false;
      const port: RemotePort = {
        close() {
          if (!isClosed) tell({ type: 'close-port', token });
          isClosed = true;
          tokens.delete(port);
        },
      };
      tokens.set(port, token);
      return port;
    },
    handle(event) {
      if (hasExited || event?.instanceId !== instanceId || event.leaseId !== leaseId) return;
      if (event.type === 'exit') end();
      else if (event.type === 'spawned') {
        if (isPositiveProtocolInteger(event.pid) && (pid ?? event.pid) === event.pid) pid = event.pid;
        else disconnect();
      } else if (event.type === 'message') {
        if (pid === undefined) disconnect();
        else events.emit('message', event.message);
      }
    },
    disconnect,
  };
}
