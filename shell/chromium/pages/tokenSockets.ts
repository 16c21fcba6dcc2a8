import type { IncomingMessage, Server } from 'node:http';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import { warnOnce } from '../warnOnce';

/**
 * Lets in exactly the sockets that somebody expects: any program of this machine can knock at a loopback port. A
 * socket names a random token as its path, and each token admits one.
 */
export interface TokenSockets {
  /** Resolves with the socket that knocks with this token, whichever of the two comes first. */
  expect(token: string): Promise<WebSocket>;
}

/** `patienceMs`: how long a socket may wait for somebody to expect it, and the other way round. */
export function createTokenSockets(server: Server, allowedOrigin: string, patienceMs = 5000): TokenSockets {
  const handshakes = new WebSocketServer({ noServer: true, perMessageDeflate: false, maxPayload: 2 ** 30 });
  const expected = new Map<string, (admit: () => Promise<WebSocket>) => void>();
  const waiting = new Map<string, () => Promise<WebSocket>>();

  const refuse = (socket: Duplex, reason: string) => {
    warnOnce(`refused a connection: ${reason}`);
    socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n');
  };

  server.on('upgrade', (request: IncomingMessage, socket: Duplex, head: Buffer) => {
    socket.on('error', () => {});
    const token = request.url?.slice(1) ?? '';
    if (request.headers.origin !== allowedOrigin)
      return refuse(socket, 'it came from a foreign page or program');
    if (!/^[0-9a-f]{32}$/.test(token) || waiting.has(token)) return refuse(socket, 'it named no valid token');
    const admit = () =>
      new Promise<WebSocket>((resolve) => handshakes.handleUpgrade(request, socket, head, resolve));
    const claim = expected.get(token);
    if (claim) {
      expected.delete(token);
      return claim(admit);
    }
    const timer = setTimeout(() => {
      waiting.delete(token);
      refuse(socket, 'nobody expected it');
    }, patienceMs);
    waiting.set(token, () => {
      clearTimeout(timer);
      return admit();
    });
  });

  return {
    expect(token) {
      const admit = waiting.get(token);
      if (admit) {
        waiting.delete(token);
        return admit();
      }
      return new Promise((resolve, reject) => {
        const timer = setTimeout(() => {
          expected.delete(token);
          reject(new Error('The expected connection never came.'));
        }, patienceMs);
        expected.set(token, (admitted) => {
          clearTimeout(timer);
          resolve(admitted());
        });
      });
    },
  };
}
