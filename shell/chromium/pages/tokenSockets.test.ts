import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { createTokenSockets } from './tokenSockets';

const ORIGIN = 'http://app.example';
const server = createServer();
const sockets = createTokenSockets(ORIGIN);
const never = new AbortController().signal;
let knock: (path: string, origin?: string) => Promise<WebSocket | null>;

beforeAll(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  sockets.serve(server);
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const address = `ws://127.0.0.1:${(server.address() as AddressInfo).port}`;
  knock = (path, origin = ORIGIN) => {
    const socket = new WebSocket(address + path, { origin });
    return new Promise((resolve) => {
      socket.on('open', () => resolve(socket));
      socket.on('error', () => resolve(null));
    });
  };
});
afterAll(() => {
  server.close();
  server.closeAllConnections();
});

const token = (digit: string) => digit.repeat(32);
const firstWord = (socket: WebSocket) =>
  new Promise((resolve) => {
    socket.on('message', (bytes) => resolve(String(bytes)));
    socket.resume();
  });

test('a socket opens before anybody expects it, and nothing it says is missed', async () => {
  const early = await knock(sockets.path + token('a'));
  early!.send('early');
  await new Promise((resolve) => setTimeout(resolve, 50));
  const admitted = await sockets.expect(token('a'), never);
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(await firstWord(admitted)).toBe('early');

  const expected = sockets.expect(token('b'), never);
  (await knock(sockets.path + token('b')))!.send('expected');
  expect(await firstWord(await expected)).toBe('expected');
});

test('however late they come on a busy machine, both find each other', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const expected = sockets.expect(token('e'), never);
  vi.advanceTimersByTime(50_000);
  expect(await knock(sockets.path + token('e'))).not.toBeNull();
  await expected;
  await knock(sockets.path + token('f'));
  vi.advanceTimersByTime(50_000);
  await sockets.expect(token('f'), never);
  vi.useRealTimers();
});

test('whoever is gone is no longer expected', async () => {
  const page = new AbortController();
  const expected = sockets.expect(token('c'), page.signal);
  page.abort();
  await expect(expected).rejects.toThrow('gone');
  await expect(sockets.expect(token('c'), page.signal)).rejects.toThrow('gone');
});

test.each([
  ['no secret address', `/.shell/${token('0')}/${token('d')}`, ORIGIN],
  ['no token', '', ORIGIN],
  ['a foreign page', token('d'), 'https://elsewhere.example'],
])('%s is refused', async (_, given, origin) => {
  expect(await knock(given.startsWith('/') ? given : sockets.path + given, origin)).toBeNull();
});
