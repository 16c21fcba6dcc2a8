import { randomBytes } from 'node:crypto';
import { setMaxListeners } from 'node:events';
import type { IncomingMessage, Server } from 'node:http';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import { warnOnce } from '../warnOnce';
import { SHELL_PATH } from './pageAddresses';

/**
 * Lets in exactly the sockets that were told where to knock: any program of this machine can reach a loopback port.
 * Each names a random token at the end of its address, and a token admits one.
 */
export interface TokenSockets {
  /** Where their addresses begin, a secret by itself. */
  readonly path: string;
  /** Answers the sockets that knock at a server. */
  serve(server: Server): void;
  /**
   * Resolves with the socket that knocks with this token, whichever of the two comes first. It is paused, so that
   * nothing is missed: resume it once somebody listens. Rejects when the one who was to knock is gone.
   */
  expect(token: string, gone: AbortSignal): Promise<WebSocket>;
}

/** `patienceMs`: how long a socket may wait for somebody to expect it. Only a dead page's waits in vain. */
export function createTokenSockets(allowedOrigin: string, patienceMs = 60_000): TokenSockets {
  const handshakes = new WebSocketServer({ noServer: true, perMessageDeflate: false, maxPayload: 2 ** 30 });
  const path = `${SHELL_PATH}${randomBytes(16).toString('hex')}/`;
  const expected = new Map<string, (socket: WebSocket) => void>();
  const waiting = new Map<string, { socket: WebSocket; timer: NodeJS.Timeout }>();

  const refuse = (socket: Duplex, reason: string) => {
    warnOnce(`refused a connection: ${reason}`);
    socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n');
  };

  function admit(token: string, socket: WebSocket) {
    socket.pause();
    socket.on('error', () => socket.terminate());
    const claim = expected.get(token);
    if (claim) return claim(socket);
    const giveUp = () => {
      waiting.delete(token);
      socket.terminate();
    };
    waiting.set(token, { socket, timer: setTimeout(giveUp, patienceMs) });
  }

  return {
    path,
    serve(server) {
      server.on('upgrade', (request: IncomingMessage, socket: Duplex, head: Buffer) => {
        socket.on('error', () => {});
        const { url = '', headers } = request;
        if (headers.origin !== allowedOrigin) return refuse(socket, 'it came from a foreign page or program');
        const token = url.startsWith(path) ? url.slice(path.length) : '';
        if (!/^[0-9a-f]{32}$/.test(token) || waiting.has(token))
          return refuse(socket, 'it named no valid token');
        // At once, whoever may be late to expect it: a browser opens its sockets one after the other.
        handshakes.handleUpgrade(request, socket, head, (opened) => admit(token, opened));
      });
    },
    expect(token, gone) {
      const held = waiting.get(token);
      if (held) {
        waiting.delete(token);
        clearTimeout(held.timer);
        return Promise.resolve(held.socket);
      }
      return new Promise((resolve, reject) => {
        const giveUp = () => {
          expected.delete(token);
          reject(new Error('The one who was to connect is gone.'));
        };
        if (gone.aborted) return giveUp();
        // A page may have any number of ports on their way.
        setMaxListeners(0, gone);
        gone.addEventListener('abort', giveUp, { once: true });
        expected.set(token, (socket) => {
          gone.removeEventListener('abort', giveUp);
          expected.delete(token);
          resolve(socket);
        });
      });
    },
  };
}
