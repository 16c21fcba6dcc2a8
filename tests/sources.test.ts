import { copyFileSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { clickAwake, openTessel, removeFolder, type TesselApp, until } from './tesselApp';
import { openVirtualDisplay, type VirtualDisplay } from './virtualDisplay';

const DEMO = fileURLToPath(new URL('../public/audio/tessel-demo.mp3', import.meta.url));
/** Pictures come seconds late where a crowded processor draws them. */
const PATIENCE_MS = 60_000;

let display: VirtualDisplay;
let folder: string;
let tessel: TesselApp;

const start = async () => {
  const browserFlags = ['--use-fake-device-for-media-stream'];
  tessel = await openTessel({ env: display.env, dataFolder: join(folder, 'data'), browserFlags });
};
beforeAll(async () => {
  display = await openVirtualDisplay({ width: 900, height: 640 });
  folder = mkdtempSync(join(tmpdir(), 'tessel-test-'));
  await start();
});
afterAll(async () => {
  await tessel?.quit();
  display?.close();
  removeFolder(folder);
});

/** How bright a ring around the window's middle is: the sound's volume fills it, the idle logo doesn't. */
function readRing(): number[] {
  const { width, height, bytes } = display.readPixels();
  const ring: number[] = [];
  for (let y = 0; y < height; y += 2)
    for (let x = 0; x < width; x += 2) {
      const distance = Math.hypot(x - width / 2, y - height / 2) / height;
      const at = (y * width + x) * 4;
      if (distance > 0.12 && distance < 0.18) ring.push(Math.max(bytes[at]!, bytes[at + 1]!, bytes[at + 2]!));
    }
  return ring;
}
const readShare = (ring: readonly number[], test: (brightness: number, index: number) => boolean) =>
  ring.filter(test).length / ring.length;
const readVolume = () => readShare(readRing(), (brightness) => brightness > 60);

/** What an earlier sound has left stands still. */
async function seeSound(): Promise<void> {
  const before = readRing();
  await until(
    'the volume moves with the sound',
    () => {
      const ring = readRing();
      const moved = readShare(ring, (brightness, index) => Math.abs(brightness - before[index]!) > 30);
      return moved > 0.1 && readShare(ring, (brightness) => brightness > 60) > 0.2;
    },
    PATIENCE_MS,
  );
}

/** As if they came from the file manager. */
async function dropFiles(files: string[]): Promise<void> {
  const session = await tessel.page.context().newCDPSession(tessel.page);
  const data = { items: [], files, dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await session.send('Input.dispatchDragEvent', { type, x: 300, y: 200, data });
}

test('a newcomer plays the demo, files and a microphone, and finds the choice again', async () => {
  const { page } = tessel;
  const button = (name: string) => tessel.page.getByRole('button', { name, exact: true });
  const pickMicrophone = async () => {
    await button('Show sources').click();
    await page.getByTestId('source-option-device').first().click();
    await button('Stop').waitFor();
  };
  await button('try the demo').click();
  await seeSound();

  const files = ['first.mp3', 'second.mp3'].map((name) => join(folder, name));
  for (const file of files) copyFileSync(DEMO, file);
  await dropFiles(files);
  await page.getByText('1 of 2').waitFor();
  await button('Pause').waitFor();
  await seeSound();
  const camera = page.getByRole('group', { name: 'Camera controls' });
  await clickAwake(button('Top view'), camera);
  await button('Next track').click();
  await page.getByText('2 of 2').waitFor();
  await button('Pause').waitFor();
  await seeSound();
  const timeline = page.getByRole('slider', { name: 'Playback position' });
  const { x, y, width, height } = (await timeline.boundingBox())!;
  await page.mouse.move(x + 4, y + height / 2);
  await page.mouse.down();
  await page.mouse.move(x + width / 2, y + height / 2, { steps: 3 });
  await page.mouse.up();
  await until('it plays from its middle', async () => Number(await timeline.inputValue()) > 40);
  await button('Pause').waitFor();
  await seeSound();
  // A chosen view outlasts the track, and a drag through it.
  await clickAwake(page.getByRole('button', { name: 'Top view', pressed: true }), camera);
  await clickAwake(button('Reset camera'), camera);

  await pickMicrophone();
  await seeSound();
  await button('Undo').click();
  await page.getByText('second.mp3').waitFor();
  await button('Pause').waitFor();
  await seeSound();
  await pickMicrophone();
  const microphone = await page.getByTestId('source-pill').textContent();

  await tessel.quit();
  await start();
  await button('Start').waitFor();
  expect(readVolume()).toBe(0);
  await button('Start').click();
  await seeSound();
  expect(await tessel.page.getByTestId('source-pill').textContent()).toBe(microphone);
}, 300_000);
