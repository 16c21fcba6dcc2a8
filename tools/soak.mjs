// Leads a show and prints once a minute how it fares: `node tools/soak.mjs 60`, for an hour. Its stage hears another
// program, and the structure of that sound streams to a receiver that is gone for every tenth minute.
import { spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { runnerImport } from 'vite';
import WebSocket from 'ws';
import { build } from './build.mjs';
import { ensureBrowser, ensureWindowTools, ROOT } from './prepare.mjs';

const PATIENCE_MS = 180_000;
const SAMPLE_RATE = 48000;
/** Which processes count together, by how they were started; the first that fits. */
const PROCESS_KINDS = {
  pages: /--type=renderer/,
  gpu: /--type=gpu-process/,
  browsers: /--type=|--user-data-dir/,
  helper: /--tessel-output-helper/,
  main: /desktop\/main\.js/,
  others: /./,
};

/** How the helper says, while it is debugged, why it builds the stage anew. */
const STALL = /recovering native output surface \{\s+recoveryGeneration: \d+,\s+reason: '(.*)'/g;

const minutes = Number(process.argv[2] ?? 60);
process.env.TESSEL_BROWSER = ensureBrowser();
ensureWindowTools();
process.env.TESSEL_TEST_BUILD = await build();
/** @param {string} file */
const load = async (file) => (await runnerImport(join(ROOT, file))).module;
const { openTessel, until } = await load('tests/tesselApp.ts');
const { openSoundServer } = await load('native/audio-capture/testing/openSoundServer.ts');
const { openStructureReceiver } = await load(
  'desktop/automation/structureExport/structureReceiver.fixture.ts',
);

/** What a process and all that it has started hold in memory. */
function readMemory(mainPid) {
  const { stdout } = spawnSync('ps', ['-eo', 'pid=,ppid=,rss=,args='], { encoding: 'utf8', maxBuffer: 1e8 });
  const processes = [...stdout.matchAll(/^ *(\d+) +(\d+) +(\d+) (.*)$/gm)].map(
    ([, pid, parent, kb, args]) => ({
      pid: Number(pid),
      parent: Number(parent),
      megabytes: Number(kb) / 1024,
      kind: Object.entries(PROCESS_KINDS).find(([, pattern]) => pattern.test(args))?.[0] ?? 'others',
    }),
  );
  const memory = Object.fromEntries(Object.keys(PROCESS_KINDS).map((kind) => [kind, 0]));
  const own = processes.filter(({ pid }) => pid === mainPid);
  for (const { pid, megabytes, kind } of own) {
    memory[kind] += megabytes;
    own.push(...processes.filter(({ parent }) => parent === pid));
  }
  return Object.entries(memory).map(([kind, size]) => `${Math.round(size)} ${kind}`);
}

/** These run in the operator's window. */
const followStatus = () => {
  let [frames, atMs] = [0, performance.now()];
  globalThis.longestPauseMs = 0;
  desktopApi.output.subscribeStatus((status) => {
    globalThis.newestStatus = status;
    const count = status?.diagnostics?.runtime?.successfulPublishCount ?? 0;
    if (count === frames) return;
    globalThis.longestPauseMs = Math.max(globalThis.longestPauseMs, performance.now() - atMs);
    [frames, atMs] = [count, performance.now()];
  });
};
const readStatus = () => {
  const { diagnostics, structureExport } = globalThis.newestStatus ?? {};
  const { runtime } = diagnostics ?? {};
  const { longestPauseMs } = globalThis;
  globalThis.longestPauseMs = 0;
  return {
    longestPauseMs,
    phase: runtime?.orchestrationPhase,
    recoveries: runtime?.surfaceRecoveryCount ?? 0,
    frames: runtime?.successfulPublishCount ?? 0,
    states: structureExport?.sentStateBatchCount ?? 0,
  };
};

/** These run in the stage's page, and keep the newest word of each capture. */
const followCaptures = () => {
  const captures = new Map();
  desktopApi.audioCapture.subscribe((state) => captures.set(state.leaseId, state));
  Object.assign(globalThis, { captures });
};
const readCaptures = () =>
  [...globalThis.captures].map(([lease, { reason, capture }]) => [
    lease,
    { reason, heardFrames: capture?.acceptedFrames ?? 0 },
  ]);

const interrupted = new Promise((resolve) => {
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, resolve);
});
const sound = await openSoundServer();
sound.play('Player', 440);
const tessel = await openTessel({
  env: { ...sound.env, TESSEL_PLATFORM: 'darwin', TESSEL_OUTPUT_DEBUG: '1' },
});
const { page, dataFolder } = tessel;
page.setDefaultTimeout(PATIENCE_MS);
const liveButton = page.getByTestId('source-live-button');
let receiver = await openStructureReceiver();
// What it has put together would fill this program's memory.
setInterval(() => {
  for (const list of [receiver.log, receiver.states, receiver.topologies]) list.length = 0;
}, 1000);
const { port } = receiver;
/** States that came whole to earlier receivers, and those that were sent while there was none. */
const earlier = { whole: 0, unheard: 0 };
/** Those of a stage that was replaced, as well. */
const captures = new Map();
let stage = null;
let first;
let last;

/** Brings a program live that moves to another program's sound, as an operator would. */
async function goLive() {
  await page.getByRole('button', { name: 'Perform', exact: true }).click();
  const player = page.getByTestId('performer-input-sheet').getByText('Player', { exact: true });
  // While the output starts its processes, the list of programs may fail; the next look asks for it anew.
  await until(
    'the program is in the list',
    async () => {
      await page.getByTestId('performer-input-slot').click();
      return player.click({ timeout: 8000 }).then(
        () => true,
        () => page.keyboard.press('Escape'),
      );
    },
    PATIENCE_MS,
  );
  await page.getByTestId('performer-output-slot').click();
  await page.getByTestId('performer-output-resolution-select').selectOption('720p');
  await page.getByTestId('performer-output-syphon-toggle').click();
  await page.mouse.move(300, 300);
  await liveButton.click();
}

/** Runs functions in the stage's page, and does nothing else to it: whatever test drivers switch on would disturb it. */
async function openStage() {
  const portFile = join(dataFolder, 'output/offscreen-browser/DevToolsActivePort');
  const [browserPort] = readFileSync(portFile, 'utf8').split('\n');
  const targets = await (await fetch(`http://127.0.0.1:${browserPort}/json/list`)).json();
  const socket = new WebSocket(targets.find(({ type }) => type === 'page').webSocketDebuggerUrl);
  await once(socket, 'open');
  socket.on('error', () => {});
  return {
    isOpen: () => socket.readyState === WebSocket.OPEN,
    async run(step) {
      const params = { expression: `(${step})()`, returnByValue: true };
      socket.send(JSON.stringify({ id: 1, method: 'Runtime.evaluate', params }));
      const [answer] = await once(socket, 'message', { signal: AbortSignal.timeout(PATIENCE_MS) });
      return JSON.parse(answer).result.result.value;
    },
  };
}

/** A stage that is just being replaced says nothing. */
async function askStage() {
  try {
    if (!stage?.isOpen()) {
      stage = await openStage();
      await stage.run(followCaptures);
    }
    for (const [lease, capture] of await stage.run(readCaptures)) captures.set(lease, capture);
  } catch {
    stage = null;
  }
}

async function sample() {
  await askStage();
  return {
    atMs: performance.now(),
    ...(await page.evaluate(readStatus)),
    whole: earlier.whole + receiver.counts.whole,
    heardFrames: [...captures.values()].reduce((sum, { heardFrames }) => sum + heardFrames, 0),
  };
}

const listed = (reasons) => (reasons.length > 0 ? ` (${reasons.join(', ')})` : '');

/** What happened between two samples. */
function describe(from, to) {
  const seconds = (to.atMs - from.atMs) / 1000;
  const since = (name) => to[name] - from[name];
  const endings = [...captures.values()].flatMap(({ reason }) => reason ?? []);
  const stalls = [...tessel.output().matchAll(STALL)].map(([, reason]) => reason);
  return [
    `${to.phase}, ${(since('frames') / seconds).toFixed(1)} frames a second, none for ${(to.longestPauseMs / 1000).toFixed(1)} s`,
    `${to.recoveries} recoveries${listed(stalls)}`,
    `${since('states')} states, ${since('whole')} whole`,
    `${(since('heardFrames') / SAMPLE_RATE).toFixed(1)} of ${seconds.toFixed(1)} s heard`,
    `${captures.size} captures${listed(endings)}`,
    `MB: ${readMemory(tessel.process.pid).join(', ')}`,
  ].join('; ');
}

async function leadShow() {
  await page.evaluate(followStatus);
  await goLive();
  const isLive = async () => (await page.evaluate(readStatus)).phase === 'live';
  await until('the show is live', isLive, PATIENCE_MS);
  const structureExport = { enabled: true, targetHost: '127.0.0.1', targetPort: port, updateRateHz: 60 };
  await page.evaluate((config) => desktopApi.output.configureOutput(config), { structureExport });

  // The stage says four times a second how much it has heard.
  await askStage();
  await sleep(1000);
  first = last = await sample();
  for (let minute = 1; minute <= minutes; minute++) {
    const isAlone = minute % 10 === 0;
    if (isAlone) receiver.close();
    await sleep(60_000);
    const now = await sample();
    const time = new Date().toTimeString().slice(0, 5);
    console.log(`${time} ${describe(last, now)}${isAlone ? '; no receiver' : ''}`);
    if (isAlone) {
      earlier.whole += receiver.counts.whole;
      earlier.unheard += now.states - last.states;
      receiver = await openStructureReceiver(port);
    }
    last = now;
    // An input that was lost for good waits for somebody to ask for it.
    if (now.phase === 'ready') await liveButton.click({ timeout: 5000 }).catch(() => {});
  }
}

try {
  await Promise.race([leadShow(), interrupted]);
} finally {
  if (last !== first)
    console.log(`In all: ${describe(first, last)}; ${earlier.unheard} states without a receiver`);
  await tessel.quit();
  sound.close();
}
process.exit();
