import { spawnSync } from 'node:child_process';
import { cpSync, existsSync, mkdirSync, mkdtempSync, rmSync, statfsSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { launchTessel, openTessel, removeFolder } from './tesselApp';

const program = 'shellProgram/program/main.js';

function makeFolder() {
  const folder = mkdtempSync(join(tmpdir(), 'tessel-test-'));
  onTestFinished(() => removeFolder(folder));
  return folder;
}

/** Starts, gives what was stored under "kept", and stores more. */
async function open(dataFolder: string, news: Readonly<Record<string, string>> = {}) {
  const app = await openTessel({ dataFolder, program });
  const held = await app.page.evaluate((news) => {
    const before = localStorage.getItem('kept');
    for (const [key, text] of Object.entries(news)) localStorage.setItem(key, text);
    return before;
  }, news);
  return { ...app, held };
}

test('what a page stored a second ago outlives a power cut', async () => {
  const [dataFolder, left] = [makeFolder(), makeFolder()];
  const app = await open(dataFolder, { kept: 'a second ago' });
  await sleep(1000);
  // Browsers flush nothing of what pages store, and their locks name processes that are no more.
  const isLost = (path: string) => /Local Storage|Singleton|instance/.test(path);
  cpSync(dataFolder, left, { recursive: true, filter: (path) => !isLost(path) });
  await app.quit();
  const next = await open(left);
  expect(next.held).toBe('a second ago');
  await next.quit();
});

test('a full disk costs nothing that was there before', async ({ skip }) => {
  const disk = makeFolder();
  const mounted = spawnSync('mount', ['-t', 'tmpfs', '-o', 'size=200m', 'tmpfs', disk]);
  skip(mounted.status !== 0, 'Only administrators can make a small disk.');
  onTestFinished(() => void spawnSync('umount', ['-l', disk]));
  const dataFolder = join(disk, 'data');
  const filler = join(disk, 'filler');
  const fill = () => {
    const { bavail, bsize } = statfsSync(disk);
    writeFileSync(filler, new Uint8Array(bavail * bsize - 16 * 1024));
  };
  mkdirSync(dataFolder);
  await (await open(dataFolder, { kept: 'before' })).quit();

  fill();
  const full = await open(dataFolder, { more: 'x'.repeat(100_000) });
  expect(full.held).toBe('before');
  expect(await full.quit(), full.output()).toBe(0);
  rmSync(filler);
  const next = await open(dataFolder);
  expect(next.held).toBe('before');
  await next.quit();

  // As versions left it that knew no file: the browser alone has it, and would begin anew.
  rmSync(join(dataFolder, 'page-storage.json'));
  fill();
  const refused = launchTessel({ dataFolder, program });
  expect(await refused.exited).toBe(1);
  expect(refused.output()).toMatch(/data folder .* has no room left on its disk/);
  rmSync(filler);
  const last = await open(dataFolder);
  expect(last.held).toBe('before');
  await last.quit();
  expect(existsSync(join(dataFolder, 'page-storage.json'))).toBe(true);
});
