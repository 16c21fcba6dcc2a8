import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { readLight } from './pictureLight';
import { clickAwake, openTessel, removeFolder, type TesselApp, until } from './tesselApp';
import { openVirtualDisplay, type VirtualDisplay } from './virtualDisplay';

let display: VirtualDisplay;
let dataFolder: string;
let tessel: TesselApp;

beforeAll(async () => {
  display = await openVirtualDisplay();
  dataFolder = mkdtempSync(join(tmpdir(), 'tessel-test-'));
  // Lost too often, the browser would give its GPU up.
  const browserFlags = ['--disable-gpu-process-crash-limit'];
  tessel = await openTessel({ env: display.env, dataFolder, browserFlags });
});
afterAll(async () => {
  await tessel?.quit();
  display?.close();
  removeFolder(dataFolder);
});

const seePicture = () => until('the picture shines', () => readLight(display) > 0.01);
// The words that stand in its place may shine as well.
const seeNoPicture = () => tessel.page.locator('canvas').waitFor({ state: 'detached' });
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
  const restart = tessel.page.getByRole('button', { name: 'Restart visuals' });
  // It asks when two losses are close to each other, which takes a third one where pictures come late.
  await until('it asks', async () => {
    await loseGpu();
    await restart.waitFor({ timeout: 10_000 });
    return true;
  });
  await seeNoPicture();
  await restart.click();
  await tessel.page.getByRole('alert').waitFor({ state: 'detached' });
  await seePicture();
});

test('a crashed page says so, and goes on', async () => {
  const { page } = tessel;
  await page.evaluate(() => {
    // No style can be made of it.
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
  await tessel.page.evaluate(() => void setTimeout(() => location.reload()));
  await until('WebGL2 draws', async () => (await readBackend()) === 'webgl');
  await seePicture();
});

test('without anything to draw with the window says so, and the music plays', async () => {
  const { page } = tessel;
  // Without any extension WebGL2 can't draw into float textures.
  await page.addInitScript(() => {
    Object.assign(WebGL2RenderingContext.prototype, { getExtension: () => null });
  });
  await page.evaluate(() => void setTimeout(() => location.reload()));
  await page.getByText('does not provide the graphics support').waitFor();
  await seeNoPicture();
  await clickAwake(page.getByText('try the demo'));
  await page.getByRole('button', { name: 'Pause' }).waitFor();
});

test('settings, presets and the look of full screen are there at the next start', async () => {
  const openSettings = () => clickAwake(tessel.page.getByTitle('Show settings'));
  const findSwitch = (name: string) => tessel.page.getByRole('switch', { name });
  await openSettings();
  await tessel.page.getByPlaceholder('Name this preset').fill('First light');
  await tessel.page.getByRole('button', { name: 'Save preset' }).click();
  await tessel.page.getByRole('button', { name: 'Interface' }).click();
  await findSwitch('Show controls in fullscreen').click();
  await findSwitch('HUD').click();
  // The last change has not come to rest yet.
  await tessel.page.waitForTimeout(100);
  expect(await tessel.quit(), tessel.output()).toBe(0);

  tessel = await openTessel({ env: display.env, dataFolder });
  await tessel.page.getByRole('region', { name: 'Performance' }).waitFor();
  display.xdotool('key', 'f');
  await tessel.page.waitForFunction(() => innerWidth === 1440);
  await openSettings();
  expect(await tessel.page.getByText('First light').count()).toBe(1);
});
