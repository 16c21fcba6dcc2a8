import { afterEach, expect, test } from 'vitest';
import type { DesktopApi, OutputStatus } from '#shared';
import { openTessel, type TesselApp, until } from './tesselApp';

declare const desktopApi: DesktopApi;
declare const newest: { status: OutputStatus | null };

/** A stage that a crowded processor draws comes late. */
const PATIENCE_MS = 120_000;

let tessel: TesselApp;
afterEach(() => tessel?.quit());

const liveButton = () => tessel.page.getByTestId('source-live-button');
const mode = (name: 'Listen' | 'Perform') => tessel.page.getByRole('button', { name, exact: true });

/** Moves the pointer as well: without anybody there, the bar leaves only a strip. */
async function seeLiveButton(label: string): Promise<void> {
  await until(
    `the live button says "${label}"`,
    async () => {
      await tessel.page.mouse.move(300 + Math.random() * 50, 300);
      return (await liveButton().innerText()) === label;
    },
    PATIENCE_MS,
  );
}

const followOutput = () =>
  tessel.page.evaluate(() => {
    Object.assign(globalThis, { newest: { status: null } });
    desktopApi.output.subscribeStatus((status) => (newest.status = status));
  });
const readHelper = () =>
  tessel.page.evaluate(() => newest.status?.diagnostics?.helperDemand?.actualPid ?? null);

const seeProgram = () =>
  until(
    'the program shines in the preview',
    () =>
      tessel.page.evaluate(() => {
        const sample = new OffscreenCanvas(64, 36).getContext('2d')!;
        sample.drawImage(document.querySelector('canvas')!, 0, 0, 64, 36);
        const { data } = sample.getImageData(0, 0, 64, 36);
        return data.some((value, index) => index % 4 < 3 && value > 60);
      }),
    PATIENCE_MS,
  );

test('a performer goes live, ends the show only by two clicks, and gets it back when the helper is killed', async () => {
  tessel = await openTessel({
    env: { TESSEL_PLATFORM: 'darwin' },
    browserFlags: ['--use-fake-device-for-media-stream'],
  });
  const { page } = tessel;
  await followOutput();
  await mode('Perform').click();
  await seeLiveButton('Go live');
  await liveButton().click();
  await seeLiveButton('Stop');
  await seeProgram();
  expect(await mode('Listen').isDisabled()).toBe(true);

  await liveButton().click();
  expect(await liveButton().innerText()).toBe('End show');
  await page.keyboard.press('Escape');
  await seeLiveButton('Stop');
  await liveButton().dblclick();
  await seeLiveButton('Go live');

  await liveButton().click();
  await seeLiveButton('Stop');
  const first = await readHelper();
  process.kill(first!, 'SIGKILL');
  await until(
    'another helper has come',
    async () => ![null, first].includes(await readHelper()),
    PATIENCE_MS,
  );
  await seeLiveButton('Stop');
  await seeProgram();

  await page.reload();
  await followOutput();
  await mode('Perform').waitFor();
  expect(await liveButton().count()).toBe(0);
  await until('the show has ended with its page', async () => (await readHelper()) === null, PATIENCE_MS);
}, 600_000);

test('where there are no shows, nobody is offered one', async () => {
  tessel = await openTessel();
  await tessel.page.getByTestId('source-pill').waitFor();
  expect(await mode('Perform').count()).toBe(0);
});
