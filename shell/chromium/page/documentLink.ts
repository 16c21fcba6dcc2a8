import type { DocumentSettings, FromDocument, ShellEvent, ShellOrder, ToDocument } from '../documentMessages';
import { decodeMessage, encodeMessage, fromWireError } from '../wire';
import type { PortRelay } from './portRelay';

type PushListener = (payload: unknown, ports: readonly MessagePort[]) => void;

/** This document's line to the main process. What is said before it stands is kept, in order. */
interface DocumentLink {
  request(channel: string, args: readonly unknown[]): Promise<unknown>;
  message(channel: string, args: readonly unknown[], ports: readonly MessagePort[]): void;
  subscribe(channel: string, listener: PushListener): () => void;
  /** Hears that the line was lost and stands again, before anything else is said on it. */
  onReconnect(listener: () => void): void;
  report(event: ShellEvent): void;
}

interface DocumentLinkOptions {
  readonly settings: DocumentSettings;
  readonly relay: PortRelay;
  readonly obey: (order: ShellOrder) => void;
}

/** The browser's network process may die, and is started anew at once. */
const RECONNECT_MS = 100;

interface Caller {
  isSent: boolean;
  resolve(value: unknown): void;
  reject(error: Error): void;
}

export function createDocumentLink({ settings, relay, obey }: DocumentLinkOptions): DocumentLink {
  let isFirst = true;
  const reconnected: (() => void)[] = [];
  const unsent: Uint8Array<ArrayBuffer>[] = [];
  const waiting = new Map<number, Caller>();
  const listeners = new Map<string, Set<{ readonly listener: PushListener }>>();
  let lastId = 0;
  let socket = connect();

  /** False: it waits until the line stands. */
  const send = (message: FromDocument) => {
    const bytes = encodeMessage(message);
    const isOpen = socket.readyState === WebSocket.OPEN;
    if (isOpen) socket.send(bytes);
    else unsent.push(bytes);
    return isOpen;
  };

  function connect(): WebSocket {
    const token = crypto.randomUUID().replaceAll('-', '');
    // The browser itself tells the main process which frame calls the binding, and so whose socket this is.
    (globalThis as unknown as Record<string, (token: string) => void>)[settings.binding]!(token);
    const opened = new WebSocket(settings.socketAddress + token);
    opened.binaryType = 'arraybuffer';
    opened.addEventListener('open', () => {
      if (!isFirst) for (const listener of reconnected) listener();
      isFirst = false;
      for (const bytes of unsent.splice(0)) opened.send(bytes);
      for (const caller of waiting.values()) caller.isSent = true;
    });
    opened.addEventListener('close', () => {
      for (const [id, { isSent, reject }] of waiting) {
        if (!isSent) continue;
        waiting.delete(id);
        reject(new Error('The application did not answer.'));
      }
      setTimeout(() => (socket = connect()), RECONNECT_MS);
    });
    opened.addEventListener('message', ({ data }) => hear(decodeMessage(data) as ToDocument));
    return opened;
  }

  function hear(message: ToDocument) {
    if (message[0] === 'shell') obey(message[1]);
    else if (message[0] === 'push') {
      const [, channel, payload, ports] = message;
      const received = ports.map((port) => relay.receive(port));
      for (const { listener } of [...(listeners.get(channel) ?? [])]) {
        try {
          listener(payload, received);
        } catch (error) {
          reportError(error);
        }
      }
    } else {
      const [kind, id] = message;
      const caller = waiting.get(id);
      waiting.delete(id);
      if (kind === 'reply') caller?.resolve(message[2]);
      else caller?.reject(fromWireError(message[2]));
    }
  }

  return {
    request(channel, args) {
      const id = ++lastId;
      return new Promise((resolve, reject) => {
        const isSent = send(['request', id, channel, args]);
        waiting.set(id, { isSent, resolve, reject });
      });
    },
    message: (channel, args, ports) =>
      send(['message', channel, args, ports.map((port) => relay.handOver(port))]),
    subscribe(channel, listener) {
      const entry = { listener };
      const held = listeners.get(channel) ?? new Set();
      listeners.set(channel, held.add(entry));
      return () => held.delete(entry);
    },
    onReconnect: (listener) => void reconnected.push(listener),
    report: (event) => send(['shell', event]),
  };
}
