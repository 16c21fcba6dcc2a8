import { type ChildProcess, spawn } from 'node:child_process';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { own, processesOf } from './ownProcesses';
import { BUILD, removeFolder, until } from './tesselApp';

const PROGRAM = join(BUILD, 'offscreenProgram/program/main.js');
const dataFolder = mkdtempSync(join(tmpdir(), 'tessel-test-'));

let program: ChildProcess;
let said: unknown[];

beforeEach(async () => {
  const { DISPLAY: _, WAYLAND_DISPLAY: __, ...env } = process.env;
  program = own(
    spawn(process.execPath, [PROGRAM], {
      env: { ...env, TESSEL_TEST_USER_DATA_DIR: dataFolder },
      stdio: ['pipe', 'pipe', 'inherit'],
    }),
  );
  const heard: unknown[] = [];
  said = heard;
  createInterface({ input: program.stdout! }).on('line', (line) => {
    if (line.startsWith('@')) heard.push(JSON.parse(line.slice(1)));
  });
  await hear('ready');
});
afterEach(async () => {
  program.stdin!.write('quit\n');
  await until('nothing of it is left', () => processesOf({ dataFolder }).length === 0);
  removeFolder(dataFolder);
});

const hear = (fact: string) =>
  until(
    `the program says "${fact}"`,
    () => said.includes(fact) && said.splice(said.indexOf(fact), 1),
    60_000,
  );

/** Gives what came of it, in a while. */
async function order(line: string): Promise<unknown> {
  const [name] = line.split(' ');
  program.stdin!.write(`${line}\n`);
  const isAnswer = (fact: unknown) => (fact as { order?: string }).order === name;
  const answer = await until(`"${line}" is done`, () => said.find(isAnswer), 60_000);
  said.splice(said.indexOf(answer), 1);
  return (answer as { result: unknown }).result;
}

interface Look {
  readonly width: number;
  readonly height: number;
  /** The first and the last one: blue, green, red and alpha. */
  readonly pixels: readonly (readonly number[])[];
}

test('finished frames come out with exactly the pixels of the page, whatever size it takes on', async () => {
  await order('open');
  for (const [width, height] of [
    [1280, 720],
    [1920, 1080],
    [640, 361],
  ] as const) {
    await order(`resize ${width}x${height}`);
    const seen = await until('the page has that size', async () => {
      const look = (await order('look')) as Look;
      return look.width === width && look.height === height ? look : null;
    });
    const [first, last] = seen.pixels;
    expect(first).toEqual([77, expect.any(Number), expect.any(Number), 255]);
    expect(last).toEqual([99, ...first!.slice(1)]);
  }

  // Whoever keeps all of them stops the paints, and nothing else.
  const hoarded = await until('it has many', async () => {
    const count = (await order('hoard 1000')) as number;
    return count >= 4 && count;
  });
  expect(hoarded).toBe(4);
  await until('paints come again', () => order('count 1000'));

  // Nothing moves any more, and the finished frame comes as often as it is asked for, or given again.
  await order('still');
  await until('the last paint has come', async () => (await order('count 500')) === 0);
  const looks = [];
  for (const way of ['invalidate', 'again', 'invalidate', 'again']) {
    const look = order('look');
    await order(way);
    looks.push(String(((await look) as Look).pixels));
  }
  expect(new Set(looks).size).toBe(1);
  expect(await order('count 500')).toBe(0);
});

test('a page that is frozen is ended and replaced at once', async () => {
  await order('open');
  await order('look');
  const pages = processesOf({ dataFolder }).filter(({ command }) => command.includes('--type=renderer'));
  const frozen = pages.map(({ pid }) => pid);
  expect(frozen).not.toEqual([]);
  for (const pid of frozen) process.kill(pid, 'SIGSTOP');
  await until('no more paints come', async () => (await order('count 300')) === 0);

  await order('destroy');
  await hear('closed');
  expect(processesOf({ dataFolder }).filter(({ pid }) => frozen.includes(pid))).toEqual([]);
  await order('open');
  expect(await order('look')).toMatchObject({ width: 1280, height: 720 });
  expect(said).toEqual([]);
});
