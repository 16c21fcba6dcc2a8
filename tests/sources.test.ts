import { copyFileSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openSoundWatch, type SoundWatch } from './soundWatch';
import { clickAwake, dropFiles, openTessel, removeFolder, type TesselApp, until } from './tesselApp';
import { openVirtualDisplay, type VirtualDisplay } from './virtualDisplay';

const DEMO = fileURLToPath(new URL('../public/audio/tessel-demo.mp3', import.meta.url));

let display: VirtualDisplay;
let watch: SoundWatch;
let folder: string;
let tessel: TesselApp;

const start = async () => {
  const browserFlags = ['--use-fake-device-for-media-stream'];
  tessel = await openTessel({ env: display.env, dataFolder: join(folder, 'data'), browserFlags });
};
beforeAll(async () => {
  display = await openVirtualDisplay({ width: 900, height: 640 });
  watch = openSoundWatch(display);
  folder = mkdtempSync(join(tmpdir(), 'tessel-test-'));
  await start();
});
afterAll(async () => {
  await tessel?.quit();
  display?.close();
  removeFolder(folder);
});

test('a newcomer plays the demo, files and a microphone, and finds the choice again', async () => {
  const { page } = tessel;
  const button = (name: string) => tessel.page.getByRole('button', { name, exact: true });
  const pickMicrophone = async () => {
    await button('Show sources').click();
    await page.getByTestId('source-option-device').first().click();
    await button('Stop').waitFor();
  };
  await button('try the demo').click();
  await watch.seeSound();

  const files = ['first.mp3', 'second.mp3'].map((name) => join(folder, name));
  for (const file of files) copyFileSync(DEMO, file);
  await dropFiles(page, files);
  await page.getByText('1 of 2').waitFor();
  await button('Pause').waitFor();
  await watch.seeSound();
  const camera = page.getByRole('group', { name: 'Camera controls' });
  await clickAwake(button('Top view'), camera);
  await button('Next track').click();
  await page.getByText('2 of 2').waitFor();
  await button('Pause').waitFor();
  await watch.seeSound();
  const timeline = page.getByRole('slider', { name: 'Playback position' });
  const { x, y, width, height } = (await timeline.boundingBox())!;
  await page.mouse.move(x + 4, y + height / 2);
  await page.mouse.down();
  await page.mouse.move(x + width / 2, y + height / 2, { steps: 3 });
  await page.mouse.up();
  await until('it plays from its middle', async () => Number(await timeline.inputValue()) > 40);
  await button('Pause').waitFor();
  await watch.seeSound();
  // A chosen view outlasts the track, and a drag through it.
  await clickAwake(page.getByRole('button', { name: 'Top view', pressed: true }), camera);
  await clickAwake(button('Reset camera'), camera);

  await pickMicrophone();
  await watch.seeSound();
  await button('Undo').click();
  await page.getByText('second.mp3').waitFor();
  await button('Pause').waitFor();
  await watch.seeSound();
  await pickMicrophone();
  const microphone = await page.getByTestId('source-pill').textContent();

  await tessel.quit();
  await start();
  await button('Start').waitFor();
  expect(watch.readVolume()).toBe(0);
  await button('Start').click();
  await watch.seeSound();
  expect(await tessel.page.getByTestId('source-pill').textContent()).toBe(microphone);
}, 300_000);
