import { afterAll, beforeAll, expect, test } from 'vitest';
import type { TestBridge } from './shellProgram/bridge';
import { openTessel, type TesselApp, until } from './tesselApp';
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
  const greetings = await Promise.all(
    pages()
      .slice(1)
      .map((page) => page.evaluate(() => testBridge.greetings())),
  );
  expect(greetings).toEqual([[0], [1], [2], [3], [4], [0]]);
});
