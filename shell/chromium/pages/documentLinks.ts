import type { WebSocket } from 'ws';
import type { Page, PageMessageEvent, Port } from '../../contract';
import type { DevToolsSession } from '../browser/devToolsConnection';
import type { FromDocument, ShellEvent, ShellOrder, ToDocument } from '../documentMessages';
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
export interface DocumentLinks {
  follow(session: DevToolsSession): void;
  /** False when no document listens. */
  push(channel: string, payload: unknown, ports: readonly Port[]): boolean;
  order(order: ShellOrder): boolean;
}

export interface DocumentLinksOptions {
  readonly page: () => Page;
  readonly frames: Frames;
  readonly channels: Channels;
  readonly sockets: () => TokenSockets;
  readonly ports: TravellingPorts;
  readonly hear: (event: ShellEvent) => void;
  /** A new document can be talked to. */
  readonly linked: () => void;
  /** No document listens any more. */
  readonly unlinked: () => void;
}

export function createDocumentLinks(options: DocumentLinksOptions): DocumentLinks {
  const { page, frames, channels, sockets, ports, hear, linked, unlinked } = options;
  let current: WebSocket | null = null;

  const tell = (socket: WebSocket, message: ToDocument) => socket.send(encodeMessage(message));

  function listen(socket: WebSocket, contextId: number) {
    const handedOver: FedPort[] = [];
    const eventWith = (received: readonly Port[]): PageMessageEvent => ({
      sender: page(),
      senderFrame: frames.ofContext(contextId),
      ports: received,
    });
    const take = (token: string) => {
      const fed = ports.fromPage(token, (port) => tell(socket, ['shell', { kind: 'connect-port', port }]));
      handedOver.push(fed);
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
    socket.on('error', () => socket.terminate());
    socket.on('close', () => {
      for (const fed of handedOver) fed.end();
      if (current !== socket) return;
      current = null;
      unlinked();
    });
    current = socket;
    linked();
  }

  const send = (message: ToDocument) => {
    if (current?.readyState !== 1) return false;
    tell(current, message);
    return true;
  };

  return {
    follow(session) {
      session.on('Runtime.bindingCalled', async ({ name, payload, executionContextId }) => {
        if (name !== BINDING) return;
        if (frames.ofContext(executionContextId) !== frames.main) {
          warnOnce('refused a message from an embedded frame');
          return;
        }
        try {
          await frames.refresh(session);
          listen(await sockets().expect(payload), executionContextId);
        } catch (error) {
          warnOnce(`a page could not be reached: ${(error as Error).message}`);
        }
      });
    },
    push(channel, payload, sent) {
      if (current) return send(['push', channel, payload, sent.map(ports.send)]);
      for (const port of sent) port.close();
      return false;
    },
    order: (order) => send(['shell', order]),
  };
}
