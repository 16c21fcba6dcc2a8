import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { acquireInstanceLock } from './instanceLock';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tessel-lock-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

// That a living holder refuses others and hears of them needs two processes: see the window tests.
test.each([
  ['a process that is gone', 2 ** 22 + 1],
  ['a process whose id another program has now', process.pid],
])('a lock left by %s is taken over, and given back', async (_, pid) => {
  const file = join(folder, 'instance.json');
  writeFileSync(file, JSON.stringify({ pid, port: 9, token: '' }));
  const release = acquireInstanceLock(
    folder,
    { argv: [], data: {} },
    { onLaunch() {}, isLeaving: () => false },
  );
  expect(release).not.toBeNull();
  await vi.waitFor(() => expect(JSON.parse(readFileSync(file, 'utf8')).port).not.toBe(0));
  // A killed application leaves nothing that the next one wouldn't take over.
  expect(readdirSync(folder)).toEqual(['instance.json']);
  expect(existsSync(file)).toBe(true);
  release?.();
  expect(existsSync(file)).toBe(false);
});
