/*
 * Tests how the application puts its program out, through the page's own interface and the
 * statuses it pushes. "open" starts an application and collects these statuses inside the page.
 * "hears" then asks for the newest one until it fits, which lets a test follow changes that happen
 * in other processes. The platform is set through the environment, so shows can be tested on a
 * system that has none.
 */
import { afterEach, expect, test } from 'vitest';
import type { DesktopApi, OutputConfigPatch, OutputStatus } from '#shared';
import { openTessel, type TesselApp, type TesselAppOptions, until } from './tesselApp';

declare const desktopApi: DesktopApi;
/**
 * Lives in the page, where "open" puts it; it can be used only inside functions that the page
 * evaluates.
 */
declare const heard: (OutputStatus | null)[];

let app: TesselApp | null = null;
// Emptied after quitting, so a test that fails before its application opens does not quit the
// previous one again.
afterEach(async () => {
  await app?.quit();
  app = null;
});

async function open(options: TesselAppOptions) {
  app = await openTessel(options);
  const { page } = app;
  // The list becomes a global of the page because later calls to "evaluate" share nothing else
  // with this one.
  await page.evaluate(() => {
    const statuses: unknown[] = [];
    Object.assign(globalThis, { heard: statuses });
    desktopApi.output.subscribeStatus((status) => statuses.push(status));
  });
  return {
    app,
    page,
    configure: (config: OutputConfigPatch) =>
      page.evaluate((patch) => desktopApi.output.configureOutput(patch), config),
    /** The newest status that was pushed, once it is as expected. */
    hears: (what: string, isThere: (status: OutputStatus) => unknown) =>
      until(
        what,
        async () => {
          // Only the last status is looked at, so a state that passes between two looks can be
          // missed. Wait for states that last.
          const status = await page.evaluate(() => heard.at(-1));
          return status && isThere(status) ? status : null;
        },
        60_000,
      ),
  };
}

/**
 * 0 stands for no helper.
 */
const helperOf = (status: OutputStatus | null) => status?.diagnostics?.helperDemand?.actualPid ?? 0;
const isRunning = (pid: number) => {
  try {
    // Signal 0 reaches nobody: it only checks that the process exists, and throws if it does not.
    return process.kill(pid, 0);
  } catch {
    return false;
  }
};

test.each(['darwin', 'win32'])(
  'as on %s, a show starts a helper, which comes back when it is killed, and ends with the show',
  async (platform) => {
    const { page, configure, hears } = await open({ env: { TESSEL_PLATFORM: platform } });
    await page.getByRole('button', { name: 'Perform' }).click();
    await configure({ resolutionPreset: '720p' });
    // The resolution alone is not enough; the configuration must also be reported as applied.
    const configured = ({ resolutionPreset, diagnostics }: OutputStatus) =>
      resolutionPreset === '720p' && diagnostics?.runtime?.configuration?.state === 'applied';
    const first = helperOf(await hears('the helper has its settings', configured));
    expect(isRunning(first)).toBe(true);

    // SIGKILL cannot be caught, so the helper has no chance to say goodbye or to hand over its
    // settings.
    process.kill(first, 'SIGKILL');
    // The settings are not sent again here, so the new helper must get them from the application.
    const second = helperOf(
      await hears(
        'another helper has the same settings',
        (status) => helperOf(status) !== first && configured(status),
      ),
    );
    expect(second).not.toBe(first);

    await page.getByRole('button', { name: 'Listen' }).click();
    // The status comes first and the process is checked after it, so the report of its end must be
    // true by then.
    await hears('the end of the helper', ({ helperRunning }) => helperRunning === false);
    expect(isRunning(second)).toBe(false);
  },
  180_000,
);

test('the program is offered the screens beside the operator, and leaves them when they are needed or gone', async () => {
  const { page, configure, hears } = await open({
    env: { TESSEL_PLATFORM: 'darwin' },
    browserFlags: ['--screen-info={1920x1080}{1920x1080}'],
  });
  const browser = await page.context().newCDPSession(page);
  const { screenInfos } = await browser.send('Emulation.getScreenInfos');
  // The window starts on the first screen, so the second is "beside" it and the first lies
  // "behind" it.
  const [beside, behind] = [1, 0].map((index) => Number(screenInfos[index]!.id));
  const { windowId } = await browser.send('Browser.getWindowForTarget');
  // Two screens of 1920 stand side by side: a left edge of 10 is on the first, 2000 is on the
  // second.
  const moveTo = (left: number) =>
    browser.send('Browser.setWindowBounds', {
      windowId,
      bounds: { left, top: 10, width: 1000, height: 700 },
    });
  // Exactly one screen may be offered, which also proves that the operator's own is not.
  const isOffered = (id: number) =>
    until(`screen ${id} is offered`, async () => {
      const displays = await page.evaluate(() => desktopApi.output.getAvailableDisplays());
      return displays.length === 1 && displays[0]?.id === id;
    });
  const choose = (displayId: number) => configure({ programOutput: { destination: 'display', displayId } });
  // The number tells the two cases apart: null after the operator has moved onto the screen, the
  // screen's own number after it was removed.
  const isOff = (displayId: number | null) =>
    hears('the program has left the screen', ({ programOutput }) => {
      return programOutput?.destination === 'off' && programOutput.displayId === displayId;
    });

  await isOffered(beside!);
  // The screen under the window is refused even when its number is asked for directly.
  await expect(choose(behind!)).rejects.toThrow('Display output cannot target a display');
  expect(await choose(beside!)).toMatchObject({ directDisplay: { config: { enabled: true } } });
  await moveTo(2000);
  await isOff(null);

  // With the window on the second screen, the offer turns round.
  await isOffered(behind!);
  await moveTo(10);
  await isOffered(beside!);
  await choose(beside!);
  await browser.send('Emulation.removeScreen', { screenId: String(beside) });
  await isOff(beside!);
});

test('where there are no shows, nothing is started and nothing complained of', async () => {
  // No platform is set, so the application sees the real one, which the expected reason takes to
  // be Linux.
  const { app, configure } = await open({});
  expect(await configure({ authorityMode: 'output-stage-authoritative' })).toMatchObject({
    helperRunning: false,
    performSupported: false,
    performUnavailableReason: 'Perform is not available on Linux in this release.',
  });
  // One known line about the missing display may appear; anything else in the output fails the
  // test.
  expect(
    app.output().replace('There is no display: the window runs headless, and nobody sees it.\n', ''),
  ).toBe('');
});
