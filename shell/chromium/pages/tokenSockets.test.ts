import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { createTokenSockets, type TokenSockets } from './tokenSockets';

const ORIGIN = 'http://app.example';
const server = createServer();
let sockets: TokenSockets;
let knock: (token: string, origin?: string) => Promise<'admitted' | 'refused'>;

beforeAll(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  sockets = createTokenSockets(server, ORIGIN, 600);
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const address = `ws://127.0.0.1:${(server.address() as AddressInfo).port}`;
  knock = (token, origin = ORIGIN) => {
    const socket = new WebSocket(`${address}/${token}`, { origin });
    return new Promise((resolve) => {
      socket.on('open', () => resolve('admitted'));
      socket.on('error', () => resolve('refused'));
    });
  };
});
afterAll(() => {
  server.close();
  server.closeAllConnections();
});

const token = (digit: string) => digit.repeat(32);

test('a socket is admitted once, whether it or its host comes first', async () => {
  const expected = sockets.expect(token('a'));
  expect(await knock(token('a'))).toBe('admitted');
  expect((await expected).readyState).toBe(WebSocket.OPEN);
  expect(await knock(token('a'))).toBe('refused');

  const early = knock(token('b'));
  await new Promise((resolve) => setTimeout(resolve, 20));
  await sockets.expect(token('b'));
  expect(await early).toBe('admitted');
});

test.each([
  ['a token that nobody expects', token('c'), ORIGIN],
  ['no token', '', ORIGIN],
  ['a foreign page', token('d'), 'https://elsewhere.example'],
])('%s is refused', async (_, given, origin) => {
  if (origin !== ORIGIN) sockets.expect(given).catch(() => {});
  expect(await knock(given, origin)).toBe('refused');
});
