import { afterAll, beforeAll, test } from 'vitest';
import { openSoundServer, type SoundServer } from '../native/audio-capture/testing/openSoundServer';
import { openTessel, type TesselApp } from './tesselApp';

/** A crowded machine falls behind the sound, rests, and begins anew. */
const PATIENCE_MS = 90_000;

let sound: SoundServer;
let tessel: TesselApp;

beforeAll(async () => {
  sound = await openSoundServer();
  tessel = await openTessel({ env: { ...sound.env, TESSEL_PLATFORM: 'darwin' } });
});
afterAll(async () => {
  await tessel?.quit();
  sound?.close();
});

test('a program is heard without its neighbour, waited for when it quits, and heard again', async () => {
  const low = sound.play('Low', 440);
  sound.play('High', 1000);
  const { page } = tessel;
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const source = (name: string) => page.getByTestId('sources-sheet').getByText(name, { exact: true });
  const reconnecting = page.getByText('Reconnecting to Low…');
  /** Waits until the capture has come so far, and some of its sound was analysed. */
  const hear = () =>
    page.evaluate(
      () =>
        new Promise<void>((resolve) => {
          const unsubscribe = desktopApi!.audioCapture.subscribe(({ phase, capture }) => {
            if (phase !== 'running' || !capture?.acceptedFrames || !capture.rms) return;
            unsubscribe();
            resolve();
          });
        }),
    );

  await button('try the demo').click();
  await button('Show sources').click();
  await source('High').waitFor({ timeout: PATIENCE_MS });
  await source('Low').click();
  await hear();
  low.kill('SIGKILL');
  // The neighbour plays on, and doesn't take its place.
  await reconnecting.waitFor({ timeout: PATIENCE_MS });
  sound.play('Low', 440);
  await hear();
  await reconnecting.waitFor({ state: 'hidden', timeout: PATIENCE_MS });
}, 300_000);
