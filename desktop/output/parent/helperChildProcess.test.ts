import { type ChildProcess, spawn } from 'node:child_process';
import { describe, expect, onTestFinished, test } from 'vitest';
import type { MessageFromOutputHelper } from '#shared';
import {
  createHelperChildProcessRuntime,
  type HelperChildHandlers,
  type HelperChildProcessOptions,
  type HelperExit,
} from './helperChildProcess';

// What a helper does with its line, in both kinds: `say` and `hear` are all that the scripts below use.
const LINE = `
  const prefix = '@@tessel-output-helper@@';
  const say = (message) => process.send
    ? process.send(message)
    : process.stdout.write(prefix + JSON.stringify(message) + '\\n');
  const hear = (listener) => process.send
    ? process.on('message', listener)
    : require('readline').createInterface({ input: process.stdin })
        .on('line', (line) => listener(JSON.parse(line.slice(prefix.length))));
  setInterval(() => {}, 1000);
`;

function createRuntime(script: string, options: Partial<HelperChildProcessOptions> = {}) {
  const messages: MessageFromOutputHelper[] = [];
  let heard = () => {};
  let exited: (exit: HelperExit) => void = () => {};
  const exit = new Promise<HelperExit>((resolve) => (exited = resolve));
  const runtime = createHelperChildProcessRuntime({
    executablePath: process.execPath,
    buildSpawnArgs: () => ['-e', `${LINE}${script}`],
    env: process.env,
    structured: false,
    shutdownTimeoutMs: 50,
    forceKillTimeoutMs: 50,
    ...options,
  });
  const handlers: HelperChildHandlers = {
    onMessage(message) {
      messages.push(message);
      heard();
    },
    onError: () => {},
    onDisconnect: () => {},
    onExit: exited,
  };
  return {
    runtime,
    messages,
    exit,
    start(overrides?: Partial<HelperChildHandlers>) {
      const child = runtime.spawn({ ...handlers, ...overrides });
      onTestFinished(() => void child.kill('SIGKILL'));
      return child;
    },
    async heardAll(count: number) {
      while (messages.length < count) await new Promise<void>((resolve) => (heard = resolve));
    },
  };
}

describe.each([
  ['lines', false],
  ['a message channel', true],
])('over %s', (_, structured) => {
  test('it knows its parent, and both understand each other', async () => {
    const helper = createRuntime(
      `say({ mode: process.env.TESSEL_OUTPUT_HELPER, parent: process.env.TESSEL_OUTPUT_HELPER_PARENT_PID });
       hear(say);`,
      { structured },
    );
    const holdingUs = process.getActiveResourcesInfo().length;
    helper.start();
    expect(process.getActiveResourcesInfo()).toHaveLength(holdingUs);
    expect(() => helper.start()).toThrow('still running but unavailable');

    const message = { type: 'output-helper:source-message', message: 'Größe' } as const;
    expect(helper.runtime.notify(message)).toBe(true);
    await helper.heardAll(2);
    expect(helper.messages).toEqual([{ mode: '1', parent: String(process.pid) }, message]);
  });

  const hour = 3_600_000;
  test.each([
    [
      'the request',
      `hear(({ command }) => command === 'shutdown' && process.exit(3)); say({});`,
      { shutdownTimeoutMs: hour },
      [3, null],
    ],
    [
      'the end of its line',
      `(process.send ? process : process.stdin.resume()).on(process.send ? 'disconnect' : 'end', () => process.exit(4));
       say({});`,
      { forceKillTimeoutMs: hour },
      [4, null],
    ],
    [
      'nothing but force',
      `process.on('SIGTERM', () => {}); hear(() => {}); say({});`,
      { forceKillTimeoutMs: 2000 },
      // Windows knows no softer signal.
      [null, process.platform === 'win32' ? 'SIGTERM' : 'SIGKILL'],
    ],
  ])('it ends on %s', async (_, script, patience, end) => {
    const helper = createRuntime(script, { structured, ...patience });
    helper.start();
    await helper.heardAll(1);
    const first = helper.runtime.shutdown();
    expect(await Promise.all([first, helper.runtime.shutdown()])).toEqual([true, true]);
    const { exitCode, signalCode } = await helper.exit;
    expect([exitCode, signalCode]).toEqual(end);
    expect(helper.runtime.getChild()).toBeNull();
    expect(await helper.runtime.shutdown()).toBe(false);
    expect(helper.runtime.notify({ type: 'output-helper:source-attach' })).toBe(false);
  });
});

test('its last words are kept, but nothing that it told us in confidence', async () => {
  const shown: string[] = [];
  const helper = createRuntime(
    `const secret = '{"token":"secret"';
     process.stdout.write('plain\\n' + prefix + secret + '}\\n' + prefix + secret + '\\nlast\\n' + 'cut ' + prefix + secret);
     process.stderr.write('x'.repeat(5000) + 'end', () => process.exit(7));`,
    { onOutput: (stream, text) => void shown.push(stream + text.slice(-3)) },
  );
  helper.start();
  const { exitCode, readOutputTail } = await helper.exit;
  const tail = await readOutputTail();
  expect(exitCode).toBe(7);
  expect(tail).toEqual({ stdout: 'plain\nlast\n', stderr: `${'x'.repeat(3997)}end` });
  expect(shown.at(-1)).toBe('stderrend');
  expect(shown.join()).not.toContain('stdout');
});

test('a program that can not be started is no child', async () => {
  const helper = createRuntime('', { executablePath: '/nowhere/tessel' });
  const failure = await new Promise<[Error, ChildProcess]>((resolve) => {
    helper.start({ onError: (error, child) => resolve([error, child]) });
  });
  expect(failure[0]).toMatchObject({ code: 'ENOENT' });
  expect(helper.runtime.getChild()).toBeNull();
});

test('a forgotten child is neither heard nor told anything', async () => {
  const helper = createRuntime(`hear(say); say({});`, { spawnProcess: spawn });
  const child = helper.start();
  await helper.heardAll(1);
  helper.runtime.clearChild(child);
  expect(helper.runtime.notify({ type: 'output-helper:source-attach' })).toBe(false);
  child.kill();
  await new Promise((resolve) => child.once('close', resolve));
  expect(await Promise.race([helper.exit, 'unheard'])).toBe('unheard');
});
