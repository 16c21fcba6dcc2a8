import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openTessel, type TesselApp, until } from './tesselApp';
import { openVirtualDisplay, type VirtualDisplay } from './virtualDisplay';

let display: VirtualDisplay;
let dataFolder: string;
let tessel: TesselApp;

beforeAll(async () => {
  display = await openVirtualDisplay();
  dataFolder = mkdtempSync(join(tmpdir(), 'tessel-test-'));
  tessel = await openTessel({ env: display.env, dataFolder });
});
afterAll(async () => {
  await tessel?.quit();
  display?.close();
  rmSync(dataFolder, { recursive: true, force: true });
});

/** The share of the screen's middle that shines; an empty canvas is black. */
function readLight(): number {
  const { width, height, bytes } = display.readPixels();
  let lit = 0;
  for (let y = Math.round(height * 0.3); y < height * 0.7; y += 2)
    for (let x = Math.round(width * 0.3); x < width * 0.7; x += 2)
      if (bytes[(y * width + x) * 4 + 1]! > 60) lit += 1;
  return lit / (width * height * 0.04);
}
/** Words shine too, but less. */
const seePicture = () => until('the picture shines', () => readLight() > 0.01);
const seeNoPicture = () => until('the picture is gone', () => readLight() < 0.01);
const readBackend = () =>
  tessel.page.evaluate(
    () =>
      (globalThis as { __tesselRendererInfo?: { backendType: string } }).__tesselRendererInfo?.backendType,
  );

test('a lost GPU comes back by itself, then asks, and comes back again', async () => {
  await seePicture();
  const browser = await tessel.page.context().browser()!.newBrowserCDPSession();
  const loseGpu = () => browser.send('Browser.crashGpuProcess').catch(() => {});
  await loseGpu();
  await until('the renderer is gone', async () => !(await readBackend()));
  await until('another renderer has come', readBackend);
  await seePicture();
  await loseGpu();
  await seeNoPicture();
  await tessel.page.getByRole('button', { name: 'Restart visuals' }).click();
  await until('the renderer has come again', readBackend);
  await seePicture();
  expect(await tessel.page.getByRole('alert').count()).toBe(0);
});

test('a crashed page says so, and goes on', async () => {
  const { page } = tessel;
  await page.evaluate(() => {
    const detail = { key: 'outputBackgroundColor', value: Object.create(null), persistMode: 'none' };
    window.dispatchEvent(new CustomEvent('__tessel-controls-command', { detail }));
  });
  await page.getByText('Tessel Desktop stopped unexpectedly.').waitFor();
  await seeNoPicture();
  await page.getByRole('button', { name: 'Try again' }).click();
  await seePicture();
});

test('without WebGPU the picture still appears', async () => {
  await tessel.page.addInitScript(() => {
    Object.assign(GPU.prototype, { requestAdapter: async () => null });
  });
  await tessel.page.reload();
  expect(await until('a renderer has come', readBackend)).toBe('webgl');
  await seePicture();
});

test('what was set just before the window closed is there at the next start', async () => {
  await tessel.page.evaluate(() => {
    const detail = { key: 'outputBackgroundColor', value: '#123456', persistMode: 'debounced' };
    window.dispatchEvent(new CustomEvent('__tessel-controls-command', { detail }));
  });
  await tessel.page.waitForTimeout(100);
  expect(await tessel.quit(), tessel.output()).toBe(0);
  tessel = await openTessel({ env: display.env, dataFolder });
  const background = await tessel.page
    .locator('.scene-root')
    .evaluate((element) => getComputedStyle(element).backgroundColor);
  expect(background).toBe('rgb(18, 52, 86)');
});
