import type { WebSocket } from 'ws';
import type { Port, PortEvents } from '../../contract';
import { createEvents } from '../events';
import { decodeMessage, encodeMessage } from '../wire';

/** A port together with the side that feeds it. */
export interface FedPort {
  readonly port: Port;
  receive(data: unknown): void;
  /** The far end is gone; what came before is still delivered. */
  end(): void;
}

/** Keeps what arrives until somebody starts the port, then passes it on in order. */
function createFedPort(far: { send(data: unknown): void; close(): void; start?(): void }): FedPort {
  const { events, emit } = createEvents<PortEvents>();
  let waiting: (() => void)[] | null = [];
  let closed = false;

  const whenStarted = (deliver: () => void) => {
    if (waiting) waiting.push(deliver);
    else deliver();
  };
  return {
    receive: (data) => whenStarted(() => !closed && emit('message', { data })),
    end() {
      const finish = () => {
        if (closed) return;
        closed = true;
        emit('close');
      };
      // Nobody may ever start a port whose other end is already gone.
      if (waiting?.length === 0) waiting = null;
      whenStarted(finish);
    },
    port: {
      ...events,
      postMessage(data) {
        if (!closed) far.send(data);
      },
      start() {
        far.start?.();
        const held = waiting ?? [];
        waiting = null;
        for (const deliver of held) deliver();
      },
      close() {
        if (closed) return;
        closed = true;
        far.close();
      },
    },
  };
}

/** Two ends in this process. Messages are copied when they are posted and arrive in a later turn. */
export function createPortPair(): readonly [Port, Port] {
  const ends: FedPort[] = [0, 1].map((own) =>
    createFedPort({
      send(data) {
        const copy = structuredClone(data);
        setImmediate(() => ends[1 - own]!.receive(copy));
      },
      close: () => setImmediate(() => ends[1 - own]!.end()),
    }),
  );
  return [ends[0]!.port, ends[1]!.port];
}

/** Lets a port's messages run through a paused socket, whose other end then stands for the port. */
export function pumpThroughSocket(port: Port, socket: WebSocket): void {
  port.on('message', ({ data }) => socket.send(encodeMessage(data)));
  port.on('close', () => socket.close());
  socket.on('message', (bytes: Buffer) => port.postMessage(decodeMessage(bytes)));
  socket.on('close', () => port.close());
  port.start();
  socket.resume();
}

/** A port whose other end is reached through a socket. */
interface SocketPort extends FedPort {
  /** Using the port does it by itself; until then only this lets it hear that its other end is gone. */
  connect(): void;
}

/** The port on this end of a paused socket that comes later; what is posted before waits. */
export function createSocketPort(findSocket: () => Promise<WebSocket>): SocketPort {
  let socket: WebSocket | null = null;
  let connecting = false;
  let closed = false;
  const unsent: Uint8Array[] = [];

  const connect = async () => {
    if (connecting) return;
    connecting = true;
    try {
      socket = await findSocket();
    } catch {
      return fed.end();
    }
    socket.on('message', (bytes: Buffer) => fed.receive(decodeMessage(bytes)));
    socket.on('close', fed.end);
    for (const bytes of unsent.splice(0)) socket.send(bytes);
    if (closed) socket.close();
    socket.resume();
  };
  const fed = createFedPort({
    start: connect,
    send(data) {
      // Encoded at once: the caller may reuse its buffers.
      const bytes = encodeMessage(data);
      if (socket) socket.send(bytes);
      else unsent.push(bytes);
      connect();
    },
    close() {
      closed = true;
      if (socket) socket.close();
      else connect();
    },
  });
  return { ...fed, connect };
}
