import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { type AddressInfo, connect, createServer, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest';
import { acquireInstanceLock } from './instanceLock';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tessel-lock-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

// That a living holder refuses others and hears of them needs two processes: see the window tests.
// A program that answers everybody, and one that says nothing.
const other = createServer((socket) => socket.write('welcome')).listen(0, '127.0.0.1');
const silent = createServer(() => {}).listen(0, '127.0.0.1');
afterAll(() => {
  for (const server of [other, silent]) server.close();
});
const card = (server: Server | null, pid = process.pid) =>
  JSON.stringify({ pid, startedAt: '1', port: (server?.address() as AddressInfo)?.port ?? 9, token: '' });

test.each([
  ['a process that is gone', () => card(null, 2 ** 22 + 1)],
  ['a process whose id another program has now', () => card(null)],
  ['one whose port another program has too', () => card(other)],
  ['one whose port has a silent program', () => card(silent)],
  ['a container that is gone', () => JSON.stringify({ ...JSON.parse(card(null)), idSpace: 1 })],
  ['a full disk', () => '{"pid":'],
  ['a crash of the machine', () => ''],
])('a lock left by %s is taken over at once, and given back', async (_, left) => {
  const file = join(folder, 'instance.json');
  writeFileSync(file, left());
  const release = acquireInstanceLock(
    folder,
    { argv: [], data: {} },
    { onLaunch() {}, isLeaving: () => false, failed() {} },
  );
  expect(release).not.toBeNull();
  await vi.waitFor(() => expect(JSON.parse(readFileSync(file, 'utf8')).port).not.toBe(0));
  // A killed application leaves nothing that the next one wouldn't take over.
  expect(readdirSync(folder)).toEqual(['instance.json']);
  expect(existsSync(file)).toBe(true);
  release?.();
  expect(existsSync(file)).toBe(false);
});

test('who connects without being a launch is hung up on, before it can fill the memory', async () => {
  const release = acquireInstanceLock(
    folder,
    { argv: [], data: {} },
    { onLaunch() {}, isLeaving: () => false, failed() {} },
  );
  const readPort = () => JSON.parse(readFileSync(join(folder, 'instance.json'), 'utf8')).port;
  await vi.waitFor(() => expect(readPort()).not.toBe(0));
  const stranger = connect(readPort(), '127.0.0.1').on('error', () => {});
  const isHungUp = new Promise((resolve) => stranger.on('close', resolve));
  stranger.write('a line without an end'.repeat(2));
  await isHungUp;
  release?.();
});
