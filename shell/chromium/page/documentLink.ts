import type { DocumentSettings, FromDocument, ShellEvent, ShellOrder, ToDocument } from '../documentMessages';
import { decodeMessage, encodeMessage, fromWireError } from '../wire';
import type { PortRelay } from './portRelay';

type PushListener = (payload: unknown, ports: readonly MessagePort[]) => void;

/** This document's line to the main process. What is said before it stands is kept, in order. */
export interface DocumentLink {
  request(channel: string, args: readonly unknown[]): Promise<unknown>;
  message(channel: string, args: readonly unknown[], ports: readonly MessagePort[]): void;
  subscribe(channel: string, listener: PushListener): () => void;
  report(event: ShellEvent): void;
}

export interface DocumentLinkOptions {
  readonly settings: DocumentSettings;
  readonly relay: PortRelay;
  readonly obey: (order: ShellOrder) => void;
}

export function createDocumentLink({ settings, relay, obey }: DocumentLinkOptions): DocumentLink {
  const token = crypto.randomUUID().replaceAll('-', '');
  // The browser itself tells the main process which frame calls the binding, and so whose socket this is.
  (globalThis as unknown as Record<string, (token: string) => void>)[settings.binding]!(token);
  const socket = new WebSocket(settings.socketAddress + token);
  socket.binaryType = 'arraybuffer';

  const unsent: Uint8Array<ArrayBuffer>[] = [];
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  const listeners = new Map<string, Set<{ readonly listener: PushListener }>>();
  let lastId = 0;

  const send = (message: FromDocument) => {
    const bytes = encodeMessage(message);
    if (socket.readyState === WebSocket.CONNECTING) unsent.push(bytes);
    else socket.send(bytes);
  };
  socket.addEventListener('open', () => {
    for (const bytes of unsent.splice(0)) socket.send(bytes);
  });
  socket.addEventListener('close', () => {
    for (const { reject } of waiting.values()) reject(new Error('The application no longer answers.'));
    waiting.clear();
  });
  socket.addEventListener('message', ({ data }) => {
    const message = decodeMessage(data) as ToDocument;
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
  });

  return {
    request(channel, args) {
      const id = ++lastId;
      return new Promise((resolve, reject) => {
        if (socket.readyState > WebSocket.OPEN) throw new Error('The application no longer answers.');
        waiting.set(id, { resolve, reject });
        send(['request', id, channel, args]);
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
    report: (event) => send(['shell', event]),
  };
}
