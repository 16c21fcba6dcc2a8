import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, renameSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createSilentFlac } from '../renderer/audio/testing/flacFile';
import { own } from './ownProcesses';
import { openSoundWatch } from './soundWatch';
import { clickAwake, dropFiles, openTessel, removeFolder, type TesselApp, until } from './tesselApp';
import { openVirtualDisplay, type VirtualDisplay } from './virtualDisplay';

const RATE = 8000;
/** Longer than what a page decodes whole. */
const MIX_SECONDS = 40 * 60;

let display: VirtualDisplay;
let folder: string;
let tessel: TesselApp;
let bus: Awaited<ReturnType<typeof openSessionBus>>;

/** Over it a desktop hands media keys and a headset's buttons to whoever plays. */
async function openSessionBus() {
  const options = ['--session', '--nofork', '--print-address'];
  const daemon = own(spawn('dbus-daemon', options, { stdio: ['ignore', 'pipe', 'ignore'] }));
  const [address] = await once(daemon.stdout, 'data');
  const env = { DBUS_SESSION_BUS_ADDRESS: String(address).trim() };
  const question = '--print-reply --dest=org.freedesktop.DBus / org.freedesktop.DBus.ListNames';
  return {
    env,
    listNames: () =>
      execFileSync('dbus-send', question.split(' '), { env: { ...process.env, ...env }, encoding: 'utf8' }),
    close: () => daemon.kill(),
  };
}

beforeAll(async () => {
  display = await openVirtualDisplay({ width: 900, height: 640 });
  bus = await openSessionBus();
  folder = mkdtempSync(join(tmpdir(), 'tessel-test-'));
  tessel = await openTessel({ env: { ...display.env, ...bus.env } });
});
afterAll(async () => {
  await tessel?.quit();
  bus?.close();
  display?.close();
  removeFolder(folder);
});

/** A WAV file of 8-bit samples in which only one channel sounds: a chord that swells twice a second. */
function writeSong(name: string, seconds: number, channelCount: number, sounding: number): string {
  const period = Buffer.alloc(RATE * channelCount, 128);
  for (let frame = 0; frame < RATE; frame++) {
    const chord = [200, 310, 440].map((frequency) => Math.sin((2 * Math.PI * frequency * frame) / RATE));
    const swell = Math.sin((2 * Math.PI * frame) / RATE) ** 2;
    const sample = 40 * swell * chord.reduce((sum, tone) => sum + tone);
    period[frame * channelCount + sounding] = 128 + Math.round(sample);
  }
  const header = Buffer.alloc(44);
  header.write('RIFF');
  header.writeUInt32LE(36 + period.length * seconds, 4);
  header.write('WAVEfmt ', 8);
  header.writeUInt32LE(16, 16);
  header.writeUInt16LE(1, 20);
  header.writeUInt16LE(channelCount, 22);
  header.writeUInt32LE(RATE, 24);
  header.writeUInt32LE(RATE * channelCount, 28);
  header.writeUInt16LE(channelCount, 32);
  header.writeUInt16LE(8, 34);
  header.write('data', 36);
  header.writeUInt32LE(period.length * seconds, 40);
  const path = join(folder, name);
  writeFileSync(path, Buffer.concat([header, ...Array.from({ length: seconds }, () => period)]));
  return path;
}

test('film sound and long mixes are heard and seen, and damaged files are named and passed over', async () => {
  const { page } = tessel;
  const { seeSound, readVolume } = openSoundWatch(display);
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await button('try the demo').waitFor();

  const damaged = ['damaged.aiff', 'empty.mp3'].map((name) => join(folder, name));
  for (const path of damaged) writeFileSync(path, path.endsWith('aiff') ? 'FORM....AIFFCOMM' : '');
  // The channel behind the listener, on the right.
  await dropFiles(page, [...damaged, writeSong('film.wav', 60, 6, 5)]);
  await page.getByText("Couldn't play damaged.aiff, empty.mp3").waitFor();
  await page.getByText('3 of 3').waitFor();
  await seeSound();

  const endless = join(folder, 'endless.flac');
  writeFileSync(endless, createSilentFlac(24 * 3600, 5));
  const mix = writeSong('mix.wav', MIX_SECONDS, 1, 0);
  await dropFiles(page, [endless, mix]);
  await page.getByText('4 of 5').waitFor();
  await until('the silence is seen', () => readVolume() === 0);
  await clickAwake(button('Next track'));
  await page.getByText('5 of 5').waitFor();
  await seeSound();
  const timeline = page.getByRole('slider', { name: 'Playback position' });
  expect(Number(await timeline.getAttribute('max'))).toBe(MIX_SECONDS);
  // The browser is there, beside the one who asks, and offers nobody to stop the mix behind the window's back.
  expect(bus.listNames().match(/":/g)!.length).toBeGreaterThan(1);
  expect(bus.listNames()).not.toContain('org.mpris');

  // Somebody pulls its drive out. The browser hopes for half a minute that it comes back.
  renameSync(mix, `${mix}.away`);
  await clickAwake(timeline);
  await page.getByText("Couldn't play mix.wav").waitFor();
  renameSync(`${mix}.away`, mix);
  await button('Play').click();
  await seeSound();
  expect(Number(await timeline.inputValue())).toBeGreaterThan(MIX_SECONDS / 3);
}, 240_000);
