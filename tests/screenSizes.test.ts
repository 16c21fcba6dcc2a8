import { afterEach, expect, test } from 'vitest';
import type { DesktopApi } from '#shared';
import { findWindow, openTessel, type TesselApp, until } from './tesselApp';

declare const desktopApi: DesktopApi;

const PATIENCE_MS = 120_000;
/** What a page in full screen lacks where a notch reaches into its screen, in the units of the page. */
const NOTCH = 38;

let tessel: TesselApp;
afterEach(() => tessel?.quit());

test.each([
  ['1280x720', 100],
  ['1366x768', 125],
  ['2560x1440', 150],
  ['3840x2160', 175],
  ['3024x1964', 200],
  ['3840x2160', 225],
  ['2880x1800', 250],
  ['3840x2160', 300],
])(
  'a screen of %s pixels at %i percent is lit, also below a notch',
  async (pixels, percent) => {
    tessel = await openTessel({
      env: { TESSEL_PLATFORM: 'win32' },
      browserFlags: [`--screen-info={1280x800}{${pixels}}`, `--force-device-scale-factor=${percent / 100}`],
    });
    const { page } = tessel;
    await page.getByRole('button', { name: 'Perform', exact: true }).click();
    await until('the program goes to the screen', () =>
      page.evaluate(async () => {
        const [display] = await desktopApi.output.getAvailableDisplays();
        const programOutput = { destination: 'display', displayId: display!.id } as const;
        return desktopApi.output.configureOutput({ programOutput });
      }),
    );

    const screen = await findWindow(tessel.dataFolder, 'output/screen-browser');
    /** How the picture is shown; null while there is none. */
    const look = () =>
      screen.page.evaluate(() => {
        const canvas = document.querySelector('canvas')!;
        const copy = new OffscreenCanvas(64, 36).getContext('2d')!;
        copy.drawImage(canvas, 0, 0, 64, 36);
        const isBright = copy.getImageData(0, 0, 64, 36).data.some((value, at) => at % 4 !== 3 && value > 40);
        const { visibility, objectFit } = getComputedStyle(canvas);
        return isBright && visibility === 'visible' ? objectFit : null;
      });
    expect(await until('the screen is lit', look, PATIENCE_MS)).toBe('none');

    const devTools = await screen.page.context().newCDPSession(screen.page);
    const size = await screen.page.evaluate(() => ({ width: innerWidth, height: innerHeight }));
    await devTools.send('Emulation.setDeviceMetricsOverride', {
      width: size.width,
      height: size.height - NOTCH,
      deviceScaleFactor: 0,
      mobile: false,
    });
    // What was shown before counts no more.
    await screen.page.reload();
    expect(await until('the picture is fitted in', look, PATIENCE_MS)).toBe('contain');
    await screen.browser.close();
  },
  300_000,
);
