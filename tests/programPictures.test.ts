/*
 * Checks that colour bars drawn by a small program arrive unchanged on a screen, in its preview
 * and in another program. All tests share one display and one running program, and they build on
 * each other: the first attaches the preview that the second goes on reading. Each way out has a
 * reader that yields bytes in the same order, blue first, so that one comparison serves them all.
 * It reports a frame number and how many pixels are wrong.
 */
import { spawnSync } from 'node:child_process';
import { rmSync } from 'node:fs';
import { listPictureFolders } from '@tessel/pictures';
import { receiveProgram } from '@tessel/vexan';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { BarsBridge } from './barsProgram/bridge';
import { BARS, compareColourBars } from './barsProgram/colourBars';
import { openTessel, type TesselApp, until } from './tesselApp';
import { openVirtualDisplay, type VirtualDisplay } from './virtualDisplay';

declare const bars: BarsBridge;

let screen: VirtualDisplay;
let program: TesselApp;

beforeAll(async () => {
  // No whole number of this page's units fills the screen.
  screen = await openVirtualDisplay({ width: BARS.width + 3, height: BARS.height + 3 });
  program = await openTessel({
    env: screen.env,
    browserFlags: ['--force-device-scale-factor=1.25'],
    program: 'barsProgram/program/main.js',
  });
});
// Program or screen may be missing if the start failed. The screen is closed before the exit code
// is checked, so a bad code does not leave it open; the program's output then serves as the
// message.
afterAll(async () => {
  const code = await program?.quit();
  screen?.close();
  expect(code, program?.output()).toBe(0);
});

/** The screen without what is left over at its edges. */
function readScreen(): Uint8Array {
  // The screen is 3 pixels wider and higher than the bars. Each row is cut at the bars' width,
  // which drops 12 bytes, and the last 3 rows are not taken.
  const { width, bytes } = screen.readPixels();
  const rows = Array.from({ length: BARS.height }, (_, y) =>
    bytes.subarray(y * width * 4, (y * width + BARS.width) * 4),
  );
  return Buffer.concat(rows);
}

/** Pixels of the preview's canvas, blue first like all others. */
async function readPreview(): Promise<Uint8Array> {
  // The pixels leave the page as Base64 text, since a typed array would not come through
  // "evaluate" as bytes.
  const text = await program.page.evaluate(async () => {
    const canvas = document.querySelector('canvas')!;
    const { data } = canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height);
    // Canvas data has red first, so red and blue change places; green and alpha stay.
    for (let at = 0; at < data.length; at += 4) [data[at], data[at + 2]] = [data[at + 2]!, data[at]!];
    const reader = new FileReader();
    reader.readAsDataURL(new Blob([data]));
    // The load event comes in a later task, so listening after the start of the reading is early
    // enough.
    await new Promise((resolve) => reader.addEventListener('load', resolve));
    return (reader.result as string).split(',')[1]!;
  });
  return Buffer.from(text, 'base64');
}

/** Settles when pictures of another size are shown. */
async function resizePreview(width: number, height: number) {
  const readWidth = () => program.page.evaluate(() => document.querySelector('canvas')!.width);
  // The wait is for a width other than this one, so asking for the size already shown would never
  // settle. That is why the tests go to 700 and then back to 1400.
  const before = await readWidth();
  await program.page.evaluate((size) => bars.programMonitor.setViewport({ ...size, visible: true }), {
    width,
    height,
  });
  await until('the preview has another size', async () => (await readWidth()) !== before);
}

test('one frame reaches a screen, the preview and another program, pixel for pixel', async () => {
  await program.page.evaluate(() => {
    bars.programMonitor.setViewport({ width: 1400, height: 760, visible: true });
    return bars.programMonitor.attach('preview');
  });
  await until('the preview shows pictures', () =>
    program.page.evaluate(() => bars.programMonitor.getState().phase === 'presenting'),
  );
  // Any frame will do as long as it has a number and no wrong pixel, because the program draws on
  // between the readings.
  const exact = { number: expect.toSatisfy((number) => number >= 0), wrong: 0 };
  expect(compareColourBars(await readPreview())).toEqual(exact);
  // Away and back again, so the second comparison sees pictures made after a change of size.
  await resizePreview(700, 380);
  await resizePreview(1400, 760);
  expect(compareColourBars(await readPreview())).toEqual(exact);
  // The first frame settles the promise, and later ones change nothing. A failure to connect
  // rejects it instead of leaving the test to its time limit.
  const received = await new Promise<Uint8Array>((resolve, reject) => {
    receiveProgram('Bars', { onFrame: ({ pixels }) => resolve(pixels) }).catch(reject);
  });
  expect(compareColourBars(received)).toEqual(exact);
  // No pointer is on it. The screen may be read while it is drawn.
  await until('the screen shows one whole frame', () => {
    // A reading that catches the screen between two frames fails here and is simply repeated.
    const { number, wrong } = compareColourBars(readScreen());
    return number >= 0 && wrong === 0;
  });
});

test('whatever is removed of the pictures while they are in use is made anew, every time', async () => {
  const seePictures = async () => {
    await until('the preview shows pictures', async () => compareColourBars(await readPreview()).wrong === 0);
    await until('the screen shows one whole frame', () => compareColourBars(readScreen()).wrong === 0);
  };
  const { pid: main } = program.process;
  // Asks for the direct children of the main process, as picture folders are matched by the
  // process they belong to.
  const helpers = spawnSync('pgrep', ['-P', String(main)], { encoding: 'utf8' }).stdout.split('\n');
  const pids = [main, ...helpers.map(Number)];
  for (let time = 0; time < 2; time++) {
    // As when the system clears up, or when the user's last session ends.
    const removed = listPictureFolders().filter(({ pid }) => pids.includes(pid!));
    // Proves that there was something to remove. In the second round it also shows that new
    // folders have taken the place of the first ones.
    expect(removed).not.toEqual([]);
    for (const { path } of removed) rmSync(path, { recursive: true });
    // The page draws on what it holds, and needs others in another size.
    await resizePreview(700, 380);
    // Two changes of size, so that the pictures are compared at the size they had before the
    // removal.
    await resizePreview(1400, 760);
    await seePictures();
    const received = new Promise<Uint8Array>((resolve) => {
      // Connecting is tried again until it succeeds, as the program may not be ready to be
      // received straight after the removal.
      until('the program can be received', () =>
        receiveProgram('Bars', { onFrame: ({ pixels }) => resolve(pixels) }),
      );
    });
    expect(compareColourBars(await received).wrong).toBe(0);
  }
});

test('a screen turns black when nothing more comes, and shows what comes again', async () => {
  // The same signal stops the pictures and starts them again, so it must be sent an even number of
  // times. Alpha, every fourth byte, does not count towards black.
  program.process.kill('SIGUSR2');
  await until('the screen is black', () =>
    screen.readPixels().bytes.every((value, at) => at % 4 === 3 || value === 0),
  );
  program.process.kill('SIGUSR2');
  await until('the screen shows pictures again', () => compareColourBars(readScreen()).wrong === 0);
});
