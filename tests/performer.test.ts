import { rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Locator } from 'playwright';
import { afterEach, expect, onTestFinished, test } from 'vitest';
import type { DesktopApi, OutputStatus } from '#shared';
import { processesOf } from './ownProcesses';
import { clickAwake, openTessel, seeLiveButton as seeButton, type TesselApp, until } from './tesselApp';
import { openToneWatch, writeTone } from './toneWatch';
import { openVirtualDisplay, type VirtualDisplay } from './virtualDisplay';

declare const desktopApi: DesktopApi;
declare const newest: {
  status: OutputStatus | null;
  /** What it has said so far of the configuration and of the show, each thing once. */
  readonly steps: string[];
};
declare const __tesselOutputMetrics: {
  authoritativeLiveDebugSnapshot: {
    readonly authoritativeReady: boolean;
    readonly appliedRequestIds: Readonly<Record<string, number>> | null;
  };
};

/** A stage that a crowded processor draws comes late. */
const PATIENCE_MS = 120_000;

let display: VirtualDisplay;
let tessel: TesselApp;
afterEach(async () => {
  await tessel?.quit();
  display?.close();
});

const liveButton = () => tessel.page.getByTestId('source-live-button');
const mode = (name: 'Listen' | 'Perform') => tessel.page.getByRole('button', { name, exact: true });

const seeLiveButton = (label: string) => seeButton(tessel.page, label, PATIENCE_MS);

/** What a screen reader says by itself. */
const seeStatus = (text: string) =>
  tessel.page.getByRole('status').getByText(text, { exact: true }).waitFor({ state: 'attached' });

const followOutput = () =>
  tessel.page.evaluate(() => {
    Object.assign(globalThis, { newest: { status: null, steps: [] } });
    desktopApi.output.subscribeStatus((status) => {
      newest.status = status;
      const { configuration, orchestrationPhase } = status?.diagnostics?.runtime ?? {};
      for (const step of [configuration?.state, orchestrationPhase])
        if (step && !newest.steps.includes(step)) newest.steps.push(step);
    });
  });
const readHelper = () =>
  tessel.page.evaluate(() => newest.status?.diagnostics?.helperDemand?.actualPid ?? null);

const isStageReady = () =>
  tessel.page.evaluate(() => __tesselOutputMetrics.authoritativeLiveDebugSnapshot.authoritativeReady);
const readApplied = () =>
  tessel.page.evaluate(() => __tesselOutputMetrics.authoritativeLiveDebugSnapshot.appliedRequestIds!);
const isAsking = () => tessel.page.locator('tessel-shell').count();

const setBackground = (value: string) =>
  tessel.page.evaluate((colour) => {
    const detail = { key: 'outputBackgroundColor', value: colour, persistMode: 'none' };
    window.dispatchEvent(new CustomEvent('__tessel-controls-command', { detail }));
  }, value);
/** Gives the number under which the stage has obeyed. */
async function changeColour(value: string): Promise<number> {
  await until('the stage is ready', isStageReady, PATIENCE_MS);
  const { controls: before } = await readApplied();
  await setBackground(value);
  return until(
    'the stage has taken the colour',
    async () => {
      const { controls } = await readApplied();
      return controls! > before! ? controls : null;
    },
    PATIENCE_MS,
  );
}
/** The program's own background, which only the stage can have drawn. */
const seeBackground = () =>
  until(
    'the program in the preview has the chosen background',
    () =>
      tessel.page.evaluate(() => {
        const corner = new OffscreenCanvas(1, 1).getContext('2d')!;
        corner.drawImage(document.querySelector('canvas')!, 8, 8, 1, 1, 0, 0, 1, 1);
        const [red, , blue] = corner.getImageData(0, 0, 1, 1).data;
        return blue! > red! + 40;
      }),
    PATIENCE_MS,
  );

/** With a finger, as quickly as nobody can look: the second touch meets what the first has brought. */
async function tapTwice(target: Locator) {
  await target.waitFor();
  const { x, y, width, height } = (await target.boundingBox())!;
  const touchPoints = [{ x: x + width / 2, y: y + height / 2 }];
  const devTools = await tessel.page.context().newCDPSession(tessel.page);
  for (let taps = 0; taps < 2; taps++) {
    await devTools.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints });
    await devTools.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
  }
  await devTools.detach();
}

async function leadShow(platform: string, sink: string) {
  display = await openVirtualDisplay({ width: 1100, height: 700 });
  tessel = await openTessel({
    env: { ...display.env, TESSEL_PLATFORM: platform },
    browserFlags: ['--use-fake-device-for-media-stream'],
  });
  const { page } = tessel;
  await followOutput();
  await mode('Perform').click();
  await page.getByTestId('performer-input-slot').click();
  await page.getByText('Fake Audio Input 1').click();
  await page.getByTestId('performer-output-slot').click();
  expect(await page.getByTestId('performer-output-screen-select').innerText()).toBe('No other display');
  await page.getByTestId('performer-output-resolution-select').selectOption('720p');
  const destination = page.getByRole('button', { name: `${sink} output` });
  await destination.click();
  await seeLiveButton('Go live');
  // What was busy for a while has kept the keyboard.
  expect(await destination.evaluate((button) => button === document.activeElement)).toBe(true);
  // A stage that takes too long is built anew, and the button waits with it.
  await liveButton().click({ timeout: PATIENCE_MS, trial: true });
  await liveButton().focus();
  // Something lies on the key, and presses "Stop" as well once that takes the place of "Go live".
  display.xdotool('keydown', 'Return');
  await seeLiveButton('Stop');
  const clock = page.locator('.on-air-clock').first();
  await until('it has been on air for a while', async () => (await clock.innerText()) >= '00:00:02');
  expect(await liveButton().innerText()).toBe('Stop');
  display.xdotool('keyup', 'Return');
  await seeStatus('On air');
  await until(
    'the output is live',
    () => page.getByLabel(new RegExp(`^Output: ${sink}, 1280×720 · (Live|\\d+ fps)`)).count(),
    PATIENCE_MS,
  );
  await until('each step has been told', async () => {
    const steps = await page.evaluate(() => newest.steps);
    const order = ['accepted', 'applied', 'transitioning-live', 'live'].map((step) => steps.indexOf(step));
    return order[0]! >= 0 && order.every((at, index) => index === 0 || at > order[index - 1]!);
  });
  expect(await page.getByLabel('Input: Fake Audio Input 1').count()).toBe(1);
  expect(await mode('Listen').isDisabled()).toBe(true);

  await setBackground('#2040c0');
  await seeBackground();
  for (const width of [360, 800, 1000]) {
    await page.setViewportSize({ width, height: 600 });
    await until(`a window ${width} pixels wide has room for the whole bar`, async () => {
      const lastButton = await page.getByRole('button', { name: /^Control I\/O/ }).boundingBox();
      return lastButton!.x + lastButton!.width < width;
    });
    await until(
      `the preview is drawn ${width} pixels wide`,
      async () => Math.abs((await page.evaluate(() => document.querySelector('canvas')!.width)) - width) < 3,
      PATIENCE_MS,
    );
  }
  await page.mouse.move(400, 300);
  await page.mouse.down();
  await page.mouse.move(500, 330, { steps: 5 });
  await page.mouse.up();
  await until(
    'the stage has followed the camera',
    async () => (await readApplied()).camera! > 0,
    PATIENCE_MS,
  );

  await liveButton().click();
  expect(await liveButton().innerText()).toBe('End show');
  await page.keyboard.press('Escape');
  await seeLiveButton('Stop');
  display.xdotool('key', 'alt+F4');
  await until('closing asks first', isAsking);
  display.xdotool('key', 'Escape');
  await until('the question is gone', async () => !(await isAsking()));

  const first = await readHelper();
  process.kill(first!, 'SIGKILL');
  await until(
    'another helper has come',
    async () => ![null, first].includes(await readHelper()),
    PATIENCE_MS,
  );
  await seeLiveButton('Stop');
  await seeBackground();

  await page.mouse.click(900, 150);
  await tapTwice(page.getByTestId('performer-show-bar-mini'));
  expect(await liveButton().innerText()).toBe('Stop');
  await liveButton().dblclick();
  expect(await liveButton().innerText()).toBe('End show');
  await liveButton().click();
  await seeLiveButton('Go live');
  await seeStatus('Off air');
  await mode('Listen').click();
  await page.getByTestId('source-pill').waitFor();
  await until('the helper has ended with the show', async () => (await readHelper()) === null, PATIENCE_MS);
}
test.each([
  ['darwin', 'Syphon'],
  ['win32', 'Spout'],
])(
  'as on %s, a performer leads a show, ends it only on purpose, and gets it back when its helper is killed',
  leadShow,
  600_000,
);

/** Opens the application in Perform, with its program on the way to other software. */
async function prepareShow(env = {}) {
  tessel = await openTessel({
    env: { TESSEL_PLATFORM: 'win32', ...env },
    browserFlags: ['--use-fake-device-for-media-stream'],
  });
  await followOutput();
  await mode('Perform').click();
  await tessel.page.evaluate(() =>
    desktopApi.output.configureOutput({
      resolutionPreset: '720p',
      programOutput: { destination: 'spout' },
    }),
  );
}

test('a show gets its microphone back, and a frozen stage is replaced by one with the same view', async () => {
  const soundFile = join(tmpdir(), `tessel-test-tone-${process.pid}.wav`);
  await writeTone(soundFile, 400);
  onTestFinished(() => rmSync(soundFile));
  await prepareShow({ TESSEL_OUTPUT_TEST_API: '1', TESSEL_OUTPUT_TEST_AUDIO_FILE: soundFile });
  const { page, dataFolder } = tessel;
  const watch = await openToneWatch(page);
  onTestFinished(watch.close);
  const findStage = (kind: RegExp) =>
    processesOf({ dataFolder }).filter(
      ({ command }) => command.includes('offscreen-browser') && kind.test(command),
    );
  const topView = page.getByTestId('performer-camera-top-button');
  const views = page.getByTestId('performer-camera-rail');
  await seeLiveButton('Go live');
  await liveButton().click();
  await seeLiveButton('Stop');

  // To the stage's page, its device is gone for a moment.
  const findSound = () => findStage(/audio\.mojom\.AudioService/).map(({ pid }) => pid);
  const killed = findSound();
  for (const pid of killed) process.kill(pid, 'SIGKILL');
  await until('the microphone is open again', () => findSound().some((pid) => !killed.includes(pid)));
  await watch.seeTones(400);
  expect(await liveButton().innerText()).toBe('Stop');

  await clickAwake(topView, views);
  const pages = findStage(/--type=renderer/);
  expect(pages).not.toEqual([]);
  for (const { pid } of pages) process.kill(pid, 'SIGSTOP');
  await until(
    'another stage brings the program live',
    () =>
      tessel.page.evaluate(() => {
        const { runtime, programDelivery } = (newest.status?.diagnostics ?? {}) as Readonly<
          Record<string, Readonly<Record<string, unknown>>>
        >;
        return runtime?.surfaceRecoveryCount === 1 && programDelivery?.acceptedOutputKind === 'transport';
      }),
    PATIENCE_MS * 2,
  );
  await seeLiveButton('Stop');
  await until('it has the same view', async () => {
    await page.mouse.move(300, 300, { steps: 2 });
    await views.hover({ timeout: 10_000 });
    return (await topView.getAttribute('aria-pressed', { timeout: 10_000 })) === 'true';
  });
}, 600_000);

test('a reload ends a show that is being prepared, and the next one obeys as well', async () => {
  await prepareShow();
  const last = await changeColour('#2040c0');
  await tessel.page.reload();
  await tessel.page.getByTestId('source-pill').waitFor();
  await followOutput();
  await until('the helper has ended', async () => (await readHelper()) === null, PATIENCE_MS);
  await mode('Perform').click();
  expect(await changeColour('#20c040')).toBeGreaterThan(last);
}, 600_000);

test('where there are no shows, nobody is offered one', async () => {
  tessel = await openTessel();
  await tessel.page.getByTestId('source-pill').waitFor();
  expect(await mode('Perform').count()).toBe(0);
});

test('an interface that has been left stays in memory no longer', async () => {
  tessel = await openTessel({ env: { TESSEL_PLATFORM: 'darwin' } });
  const { page } = tessel;
  const canvases = await page.evaluateHandle(() => [] as WeakRef<Element>[]);
  for (let turn = 0; turn < 10; turn++) {
    await clickAwake(mode(turn % 2 ? 'Listen' : 'Perform'));
    // In Listen, the picture's renderer has begun its work.
    await page.locator(turn % 2 ? 'canvas[data-engine]' : 'canvas:not([data-engine])').waitFor();
    await canvases.evaluate((all) => all.push(new WeakRef(document.querySelector('canvas')!)));
  }
  const devTools = await page.context().newCDPSession(page);
  await until('only the one in sight is left', async () => {
    await devTools.send('HeapProfiler.collectGarbage');
    return canvases.evaluate((all) => all.every((canvas) => canvas.deref()?.isConnected !== false));
  });
});
