import { createServer } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { TestBridge } from './shellProgram/bridge';
import { launchTessel, openTessel, type TesselApp, until } from './tesselApp';
import { openVirtualDisplay, type VirtualDisplay } from './virtualDisplay';

declare const testBridge: TestBridge;

let display: VirtualDisplay;
let program: TesselApp;

beforeAll(async () => {
  display = await openVirtualDisplay();
  program = await openTessel({ env: display.env, program: 'shellProgram/program/main.js' });
});
afterAll(async () => {
  await program?.quit();
  display?.close();
});

const pages = () => program.page.context().pages();

test('windows open while the oldest one reloads or closes, and each hears what is said at once', async () => {
  await program.page.evaluate(() => testBridge.invoke('another-window'));
  const asking = pages().at(-1)!;
  await asking.evaluate(() => testBridge.invoke('windows-beside', 'reload', 5));
  await asking.evaluate(() => testBridge.invoke('windows-beside', 'close', 1));
  await until('six new windows stand beside the one that asked', () => pages().length === 7);
  const readGreetings = () =>
    Promise.all(
      pages()
        .slice(1)
        .map((page) => page.evaluate(() => testBridge.greetings())),
    );
  await expect.poll(readGreetings).toEqual([[0], [1], [2], [3], [4], [0]]);
  await expect.poll(program.output).toContain('last words of a page');
  expect(program.output()).not.toContain('last words of nobody');
});

test('hidden windows run at full speed where nobody sees them, and a helper beside the application', async () => {
  const page = pages().at(-1)!;
  await page.evaluate(() => localStorage.setItem('kept', 'by the application'));
  const countWindows = () =>
    display.xdotool('search', '--onlyvisible', '--class', 'tessel').split('\n').length;
  const seen = countWindows();
  const hidden = { size: [640, 360], kept: null, isVisible: false };
  expect(await page.evaluate(() => testBridge.invoke('hidden-window'))).toEqual(hidden);
  // The first one runs on beside it.
  expect(await page.evaluate(() => testBridge.invoke('hidden-window'))).toEqual(hidden);

  const helper = await openTessel({
    args: ['--helper'],
    dataFolder: program.dataFolder,
    profile: 'helper/browser',
    program: 'shellProgram/program/main.js',
  });
  expect(await helper.page.evaluate(() => localStorage.getItem('kept'))).toBeNull();
  expect(await helper.quit(), helper.output()).toBe(0);
  expect(countWindows()).toBe(seen);
  expect(await page.evaluate(() => localStorage.getItem('kept'))).toBe('by the application');
});

const isFree = (port: number) =>
  new Promise<boolean>((resolve) => {
    const server = createServer().once('error', () => resolve(false));
    server.listen(port, '127.0.0.1', () => server.close(() => resolve(true)));
  });

/** The first of two free ports, below those that the system gives to connections of its own. */
async function freePair() {
  for (let port = 30_000 + (process.pid % 1000); port < 32_000; port += 2) {
    if ((await isFree(port)) && (await isFree(port + 1))) return port;
  }
  throw new Error('No two ports beside each other are free.');
}

test("developer's tools find each browser at a port of its own", async () => {
  const port = await freePair();
  const launch = launchTessel({
    args: ['--helper'],
    browserFlags: [`--remote-debugging-port=${port}`],
    program: 'shellProgram/program/main.js',
  });
  const find = (at: number) => fetch(`http://127.0.0.1:${at}/json/version`).then(({ ok }) => ok);
  await until('the helper comes after the application', () => find(port + 1));
  launch.process.kill('SIGTERM');
  expect(await launch.exited, launch.output()).toBe(0);
});
