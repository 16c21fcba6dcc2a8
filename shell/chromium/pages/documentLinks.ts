import { randomBytes } from 'node:crypto';
import type { WebSocket } from 'ws';
import type { Page, PageMessageEvent, Port } from '../../contract';
import type { DevToolsSession } from '../browser/devToolsConnection';
import type { FromDocument, PortAddress, ShellEvent, ShellOrder, ToDocument } from '../documentMessages';
import type { FedPort } from '../ports/port';
import type { TravellingPorts } from '../ports/travellingPorts';
import { warnOnce } from '../warnOnce';
import { decodeMessage, encodeMessage, toWireError } from '../wire';
import type { Channels } from './channels';
import type { Frames } from './frames';
import type { TokenSockets } from './tokenSockets';

/** The name of the binding that only the shell's isolated worlds can see. */
export const BINDING = 'tesselShellSocket';

/** A page's line to its top document: a new one after every load, none in between. */
interface DocumentLinks {
  follow(session: DevToolsSession): void;
  /** False when no document listens. */
  push(channel: string, payload: unknown, ports: readonly Port[]): boolean;
  order(order: ShellOrder): boolean;
  /** Has the document's frame worker connect. */
  connectFrames(): Promise<WebSocket>;
  /** No document will come any more. */
  end(): void;
}

interface DocumentLinksOptions {
  readonly page: () => Page;
  readonly frames: Frames;
  readonly channels: Channels;
  readonly sockets: TokenSockets;
  readonly ports: TravellingPorts;
  readonly hear: (event: ShellEvent) => void;
  /** A new document can be talked to. */
  readonly linked: () => void;
  /** No document listens any more. */
  readonly unlinked: () => void;
}

export function createDocumentLinks(options: DocumentLinksOptions): DocumentLinks {
  const { page, frames, channels, sockets, ports, hear, linked, unlinked } = options;
  /** The newest document's life, which may have no line yet. */
  let newest = new AbortController();
  let current: { readonly socket: WebSocket; readonly gone: AbortSignal } | null = null;

  const tell = (socket: WebSocket, message: ToDocument) => socket.send(encodeMessage(message));

  function listen(socket: WebSocket, document: AbortController) {
    /** Ports that nobody has used yet: only this line knows when they are gone. */
    const unused = new Set<FedPort>();
    const eventWith = (received: readonly Port[]): PageMessageEvent => ({
      sender: page(),
      senderFrame: frames.main,
      ports: received,
    });
    const take = (token: string) => {
      const connect = (port: PortAddress) => {
        unused.delete(fed);
        tell(socket, ['shell', { kind: 'connect-port', port }]);
      };
      const fed = ports.fromPage(token, connect, document.signal);
      unused.add(fed);
      return fed.port;
    };
    socket.on('message', (bytes: Buffer) => {
      const message = decodeMessage(bytes) as FromDocument;
      if (message[0] === 'shell') hear(message[1]);
      else if (message[0] === 'message')
        channels.hear(eventWith(message[3].map(take)), message[1], message[2]);
      else {
        const [, id, channel, args] = message;
        channels
          .answer(eventWith([]), channel, args)
          .then((value) => tell(socket, ['reply', id, value]))
          .catch((error) => tell(socket, ['failure', id, toWireError(error)]));
      }
    });
    socket.on('close', () => {
      document.abort();
      for (const fed of unused) fed.end();
      if (current?.socket !== socket) return;
      current = null;
      unlinked();
    });
    current = { socket, gone: document.signal };
    linked();
    socket.resume();
  }

  /** A document has said which socket is its own. */
  async function admit(session: DevToolsSession, token: string) {
    newest.abort();
    const document = new AbortController();
    newest = document;
    const socket = await sockets.expect(token, document.signal);
    try {
      await frames.refresh(session);
      if (document.signal.aborted) throw new Error('it has gone elsewhere');
      listen(socket, document);
    } catch (error) {
      socket.terminate();
      throw error;
    }
  }

  const send = (message: ToDocument) => {
    if (current?.socket.readyState !== 1) return false;
    tell(current.socket, message);
    return true;
  };

  return {
    follow(session) {
      session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
        if (name !== BINDING) return;
        if (frames.ofContext(executionContextId) !== frames.main)
          return warnOnce('refused a message from an embedded frame');
        admit(session, payload).catch(() => {
          // The page was closed or has loaded anew before it could say anything.
        });
      });
    },
    push(channel, payload, sent) {
      if (current) {
        const { gone } = current;
        return send(['push', channel, payload, sent.map((port) => ports.sendToPage(port, gone))]);
      }
      for (const port of sent) port.close();
      return false;
    },
    order: (order) => send(['shell', order]),
    async connectFrames() {
      if (!current) throw new Error('The page is gone.');
      const token = randomBytes(16).toString('hex');
      tell(current.socket, ['shell', { kind: 'connect-frames', token }]);
      return sockets.expect(token, current.gone);
    },
    end: () => newest.abort(),
  };
}
