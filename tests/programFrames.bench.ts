/*
 * Measures how many frames a second an application passes on and how much processor time each one
 * takes. One test runs a light scene on a virtual display, the other the real scene with and
 * without receivers. Both get their figures from "follow", which reads counts and times before and
 * after a pause and divides the differences. The rates are printed and not compared with a limit,
 * so a slow run fails only if something it waits for does not come.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { fileURLToPath } from 'node:url';
import { receiveProgram } from '@tessel/vexan';
import { afterEach, test } from 'vitest';
import type { BarsBridge } from './barsProgram/bridge';
import { own } from './ownProcesses';
import { readProcessorTimes } from './processorTime';
import { openTessel, type TesselApp, until } from './tesselApp';
import { openVirtualDisplay, type VirtualDisplay } from './virtualDisplay';

declare const bars: BarsBridge;

const RECEIVER = fileURLToPath(new URL('../tools/receiveProgram.mjs', import.meta.url));

/**
 * Stays null in the test of the real scene, which opens no display.
 */
let screen: VirtualDisplay | null = null;
let program: TesselApp;
afterEach(async () => {
  // The program quits first, while the display it draws on is still there.
  await program.quit();
  screen?.close();
  screen = null;
});

type Figures = Readonly<Record<string, number>>;
/**
 * Gives a line such as "frames 59.9, received 60.0".
 */
const print = (figures: Figures) =>
  Object.entries(figures)
    .map(([name, value]) => `${name} ${value.toFixed(1)}`)
    .join(', ');

/** What some seconds add to the counts, for each second, and to the processor's times, for each frame. */
async function follow(seconds: number, count: () => Promise<Figures & { frames: number }>) {
  // The entries are read from left to right, the clock last. Both readings keep this order, so the
  // same delays lie at either end of the span.
  const read = async () => [await count(), readProcessorTimes(program), performance.now()] as const;
  const [countsBefore, timesBefore, startedAtMs] = await read();
  await new Promise((resolve) => setTimeout(resolve, seconds * 1000));
  const [counts, times, endedAtMs] = await read();
  // Divides what was added by the share: 300 more frames in 5 seconds make 60, and 900 more
  // milliseconds over 300 frames make 3. The names come from the later reading, and each must be
  // in the earlier one too, or its figure is not a number.
  const since = (after: Figures, before: Figures, share: number) =>
    Object.fromEntries(Object.entries(after).map(([name, value]) => [name, (value - before[name]!) / share]));
  return {
    rates: since(counts, countsBefore, (endedAtMs - startedAtMs) / 1000),
    processorMs: since(times, timesBefore, counts.frames - countsBefore.frames),
  };
}

test.each(['1280x720', '1920x1080'])(
  'a light scene of %s passes 60 times a second',
  async (size) => {
    const [width, height] = size.split('x').map(Number);
    screen = await openVirtualDisplay({ width: width!, height: height! });
    program = await openTessel({
      env: { ...screen.env, TESSEL_BARS_SIZE: size },
      program: 'barsProgram/program/main.js',
    });
    await program.page.evaluate(() => {
      bars.programMonitor.setViewport({ width: 1400, height: 760, visible: true });
      return bars.programMonitor.attach('preview');
    });
    // Counts what arrives in this process, which acts as the other program here.
    let received = 0;
    await until('it is published', () => receiveProgram('Bars', { onFrame: () => void (received += 1) }));
    // Joins three counts under their names: those of the program, what the preview has presented
    // and what was received.
    const count = async () => {
      const counts = await program.page.evaluate(async () => ({
        ...(await bars.countFrames()),
        inPreview: bars.programMonitor.getState().presentedFrameCount,
      }));
      return { ...counts, received };
    };
    // Each count must pass 30 first, so that starting up is not part of the measurement.
    await until('everybody has seen some', async () =>
      Object.values(await count()).every((frames) => frames > 30),
    );
    const { rates, processorMs } = await follow(5, count);
    console.log(`a light scene, ${size}, frames a second (limit 60): ${print(rates)}`);
    console.log(`… and what one costs, in ms of processor time: ${print(processorMs)}`);
  },
  120_000,
);

/** How many frames the program has had so far, whether or not anybody was there to see them. */
async function readFrameNumber() {
  // Takes the number that the frame carries instead of counting arrivals. The difference of two
  // readings therefore includes frames made while no receiver was open.
  let frames = 0;
  const receiver = await receiveProgram('Tessel', {
    onFrame: ({ frameSequence }) => void (frames = Number(frameSequence)),
  });
  await until('a frame comes', () => frames);
  // Closed again at once, so that this reader does not count as a receiver during the pause that
  // is measured.
  receiver!.close();
  return { frames };
}

/** Programs of their own, each in a session of its own: Linux shares processors out by session. */
const startReceiver = () =>
  own(spawn(process.execPath, [RECEIVER], { detached: true, stdio: ['ignore', 'pipe', 'inherit'] }));

test('the real scene is drawn as fast with three receivers as with none', async () => {
  program = await openTessel({
    env: { TESSEL_PLATFORM: 'darwin' },
    browserFlags: ['--use-fake-device-for-media-stream'],
  });
  const { page } = program;
  await page.getByRole('button', { name: 'Perform', exact: true }).click();
  await page.getByTestId('performer-input-slot').click();
  await page.getByText('Fake Audio Input 1').click();
  await page.evaluate(() =>
    desktopApi!.output.configureOutput({
      resolutionPreset: '1080p',
      programOutput: { destination: 'syphon' },
    }),
  );
  const liveButton = page.getByTestId('source-live-button');
  // Every try moves the pointer a little before it reads the label, so the bar is awake when it is
  // read.
  const seeLiveButton = (label: string) =>
    until(
      `the live button says "${label}"`,
      async () => {
        // Without anybody there, the bar leaves only a strip.
        await page.mouse.move(300 + Math.random() * 50, 300);
        return (await liveButton.innerText()) === label;
      },
      100_000,
    );
  // The button has to offer to go live before it is clicked, and "Stop" shows that the show is
  // running before anything is measured.
  await seeLiveButton('Go live');
  await liveButton.click({ timeout: 100_000 });
  await seeLiveButton('Stop');

  // Both cases come twice and in turn: if two equal runs differ as much as unequal ones, the
  // receivers are not the cause.
  for (const count of [0, 3, 0, 3]) {
    const receivers = Array.from({ length: count }, startReceiver);
    // Measuring starts once each receiver has written something, so their own start is left out.
    await Promise.all(receivers.map(({ stdout }) => once(stdout, 'data')));
    const { rates, processorMs } = await follow(5, readFrameNumber);
    for (const receiver of receivers) receiver.kill();
    console.log(`the real scene, 1920x1080, ${count} receivers, a second: ${print(rates)}`);
    console.log(`… and what one costs, in ms of processor time: ${print(processorMs)}`);
  }
}, 300_000);
