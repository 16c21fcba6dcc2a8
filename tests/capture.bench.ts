import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, test } from 'vitest';
import { WebSocket } from 'ws';
import { openSoundServer, type SoundServer } from '../native/audio-capture/testing/openSoundServer';
import { own } from './ownProcesses';
import { openTessel, type TesselApp, until } from './tesselApp';

/** What the page's workers have told: when an observation was accepted, and how loud the sound in it was. */
declare const observations: { readonly atMs: number; readonly loudness: number }[];
/** The phases of every capture. */
declare const phases: string[];

const PULSES = 40;
const CAPTURES = 100;
const RATE = 48000;

let sound: SoundServer;
let tessel: TesselApp;

beforeAll(async () => {
  sound = await openSoundServer();
  // The debugger sleeps until it is asked for.
  const env = { ...sound.env, TESSEL_PLATFORM: 'darwin', NODE_OPTIONS: '--inspect-port=0' };
  tessel = await openTessel({ env });
  const { page } = tessel;
  await page.addInitScript(() => {
    const heard: (typeof observations)[number][] = [];
    Object.assign(globalThis, { observations: heard });
    globalThis.Worker = class extends Worker {
      constructor(...start: ConstructorParameters<typeof Worker>) {
        super(...start);
        this.addEventListener('message', ({ data }) => {
          if (data.type !== 'observation-packet') return;
          const atMs = performance.timeOrigin + performance.now();
          const spectrum: Float64Array = data.packet.spectrum.inputSpectrum;
          heard.push({ atMs, loudness: spectrum.reduce((sum, value) => sum + value * value, 0) });
        });
      }
    };
  });
  await page.reload();
  await page.getByRole('button', { name: 'try the demo' }).click();
  await page.evaluate(() => {
    const told: string[] = [];
    Object.assign(globalThis, { phases: told });
    desktopApi!.audioCapture.subscribe(({ phase }) => told.push(phase));
  });
});
afterAll(async () => {
  await tessel?.quit();
  sound?.close();
});

async function choose(name: string): Promise<void> {
  const { page } = tessel;
  await page.evaluate(() => void phases.splice(0));
  const sheet = page.getByTestId('sources-sheet');
  if (!(await sheet.isVisible()))
    await page.getByRole('button', { name: 'Show sources', exact: true }).click();
  await sheet.getByText(name, { exact: true }).click();
  await until(`${name} is captured`, () => page.evaluate(() => phases.includes('running')), 60_000);
}

const readNow = () => performance.timeOrigin + performance.now();

/** When each pulse came out of the sound server, as another program hears it. */
function followPulses() {
  const recording = sound.record();
  const startsMs: number[] = [];
  let quietSamples = 0;
  recording.on('data', (bytes: Buffer) => {
    const atMs = readNow();
    for (let at = 0; at + 4 <= bytes.length; at += 4) {
      const isQuiet = Math.abs(bytes.readFloatLE(at)) < 0.01;
      if (!isQuiet && quietSamples > RATE / 10) startsMs.push(atMs - ((bytes.length - at) / 4 / RATE) * 1000);
      quietSamples = isQuiet ? quietSamples + 1 : 0;
    }
  });
  return { startsMs, end: () => recording.destroy() };
}

test('from the sound server to an accepted observation', async () => {
  sound.play('Pulses', 400, 1);
  await choose('Pulses');
  await sleep(3000);
  const { startsMs, end } = followPulses();
  await until('enough pulses have come', () => startsMs.length > PULSES, (PULSES + 20) * 1000);
  end();
  const heard = await tessel.page.evaluate(() => observations);
  const threshold = 1e-6 * Math.max(...heard.map(({ loudness }) => loudness));
  const begins = heard.filter(
    ({ loudness }, at) => loudness > threshold && heard[at - 1] && heard[at - 1]!.loudness <= threshold,
  );
  const delays = startsMs
    .slice(0, PULSES)
    .map((startMs) => (begins.find(({ atMs }) => atMs > startMs)?.atMs ?? Number.NaN) - startMs)
    .sort((a, b) => a - b);
  console.log(
    `sound server → accepted observation: median ${delays[PULSES / 2]!.toFixed(0)} ms, worst ${delays.at(-1)!.toFixed(0)} ms of ${PULSES}`,
  );
}, 120_000);

test('what asks the sound server', async () => {
  const env = { ...process.env, ...sound.env };
  const news = own(spawn('pactl', ['subscribe'], { env, stdio: ['ignore', 'pipe', 'ignore'] }));
  let questions = 0;
  news.stdout.on('data', (text: Buffer) => (questions += String(text).split("'new' on client").length - 1));
  const count = async (when: string, act: () => Promise<unknown> = async () => {}) => {
    questions = 0;
    await act();
    await sleep(5000);
    console.log(`${when}: the sound server is asked ${questions} times in 5 s`);
  };
  const { page } = tessel;
  await count('a program is captured');
  await page.getByRole('button', { name: 'Stop', exact: true }).click();
  await sleep(1000);
  await count('nothing is captured, and the list is closed');
  await count('the list is opened', () =>
    page.getByRole('button', { name: 'Show sources', exact: true }).click(),
  );
  await count('it stays open');
  await page.keyboard.press('Escape');
  news.kill();
}, 60_000);

/** What holds the main process awake, by kind, and what runs beside it. */
async function readLeftovers() {
  tessel.process.kill('SIGUSR1');
  const [, address] = await until('the debugger listens', () =>
    /listening on (ws:\S+)/.exec(tessel.output()),
  );
  const socket = new WebSocket(address!);
  await once(socket, 'open');
  const expression = 'JSON.stringify(process.getActiveResourcesInfo())';
  socket.send(JSON.stringify({ id: 1, method: 'Runtime.evaluate', params: { expression } }));
  const [answer] = await once(socket, 'message');
  socket.terminate();
  const counts: Record<string, number> = {};
  for (const kind of JSON.parse(JSON.parse(String(answer)).result.result.value))
    counts[kind] = (counts[kind] ?? 0) + 1;
  const children = spawnSync('pgrep', ['-P', String(tessel.process.pid)], { encoding: 'utf8' });
  return JSON.stringify({ children: children.stdout.split('\n').length - 1, ...counts });
}

test('many captures in a row', async () => {
  sound.play('Low', 400);
  sound.play('High', 600);
  const stop = async () => {
    await tessel.page.getByRole('button', { name: 'Stop', exact: true }).click();
    await until('the capture has ended', () => tessel.page.evaluate(() => phases.at(-1) === 'stopped'));
    await sleep(3000);
  };
  await choose('Low');
  await stop();
  console.log(`after one capture: ${await readLeftovers()}`);
  const start = performance.now();
  for (let index = 0; index < CAPTURES; index += 1) await choose(index % 2 ? 'Low' : 'High');
  const seconds = (performance.now() - start) / 1000;
  await stop();
  console.log(`after ${CAPTURES} more, ${(seconds / CAPTURES).toFixed(1)} s each: ${await readLeftovers()}`);
}, 600_000);
