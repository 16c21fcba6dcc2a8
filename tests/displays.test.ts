import type { CDPSession } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { TestBridge } from './shellProgram/bridge';
import { openTessel, type TesselApp, until } from './tesselApp';

declare const testBridge: TestBridge;

let program: TesselApp;
let devTools: CDPSession;

// Only a headless browser has screens that can be plugged in and pulled out at will.
beforeAll(async () => {
  program = await openTessel({
    browserFlags: ['--screen-info={1920x1080}{1280x720}'],
    program: 'shellProgram/program/main.js',
  });
  devTools = await program.page.context().newCDPSession(program.page);
});
afterAll(() => program?.quit());

const ask = <Answer>(channel: string, ...args: unknown[]) =>
  program.page.evaluate(([name, values]) => testBridge.invoke(name, ...values), [
    channel,
    args,
  ] as const) as Promise<Answer>;

test('screens are known as they come and go', async () => {
  const displays = async () => {
    const known = await ask<{ id: unknown; bounds: unknown; scaleFactor: number }[]>('displays');
    return known.map(({ id, bounds, scaleFactor }) => [Number.isSafeInteger(id), bounds, scaleFactor]);
  };
  const first = [true, { x: 0, y: 0, width: 1920, height: 1080 }, 1];
  const second = [true, { x: 1920, y: 0, width: 1280, height: 720 }, 1];
  await expect.poll(displays, { timeout: 20_000 }).toEqual([first, second]);
  const { screenInfo } = await devTools.send('Emulation.addScreen', {
    left: 0,
    top: 1080,
    width: 800,
    height: 600,
  });
  await until('the news is heard', () => program.output().includes('displays 3'));
  await devTools.send('Emulation.removeScreen', { screenId: screenInfo.id });
  await expect.poll(displays, { timeout: 20_000 }).toEqual([first, second]);
});

test('a window says where it is, and another fills a screen to the pixel', async () => {
  const { windowId } = await devTools.send('Browser.getWindowForTarget');
  const bounds = { left: 2000, top: 50, width: 700, height: 500 };
  await devTools.send('Browser.setWindowBounds', { windowId, bounds });
  await expect
    .poll(() => ask('bounds'), { timeout: 20_000 })
    .toEqual({ x: 2000, y: 50, width: 700, height: 500 });
  await until('the move is heard', () => program.output().includes('moved to 2000'));

  const screen = { x: 1920, y: 0, width: 1280, height: 720 };
  const filled = { innerWidth: 1280, innerHeight: 720, screenX: 1920, screenY: 0, devicePixelRatio: 1 };
  expect(await ask('fill-screen', screen)).toEqual(filled);
  // Here the other screen stands for the place to which this one has moved.
  const other = { x: 0, y: 0, width: 1920, height: 1080 };
  expect(await ask('fill-screen', other, screen)).toEqual(filled);
});
