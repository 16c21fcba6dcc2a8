/*
 * Tests the message loop together with the real parent channel, once over lines on the standard
 * streams and once over a process message channel. `start` joins a fake process, the channel and a
 * mocked controller. The tests then speak as the parent through `say` and read the helper's side
 * from `heard`, whose first entry is the ready message sent during installation.
 */
import { EventEmitter, once } from 'node:events';
import { PassThrough } from 'node:stream';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { describe, expect, test, vi } from 'vitest';
import type { OutputHelperMessage } from '#shared';
import { createHelperLineReader, serializeOutputHelperStdioMessage } from '../wire/helperLines';
import { type HelperOutputController, installHelperMessageHandlers } from './messageLoop';
import { createParentChannel, type HelperProcessStreams } from './parentChannel';

/** The helper's own process as its parent sees it, over either kind of line. */
function createProcess(structured: boolean) {
  const heard: OutputHelperMessage[] = [];
  const own = Object.assign(new EventEmitter(), { stdin: new PassThrough(), stdout: new PassThrough() });
  if (structured) {
    // Node gives a process `send` and a true `connected` only when it was started with a message
    // channel, so the other variant leaves both out.
    Object.assign(own, { connected: true, send: (message: OutputHelperMessage) => heard.push(message) });
  } else {
    // With an encoding set, the stream hands over strings and keeps characters whole that are
    // split between two chunks.
    own.stdout.setEncoding('utf8').on(
      'data',
      createHelperLineReader((message) => heard.push(message)),
    );
  }
  return {
    own: own as unknown as HelperProcessStreams,
    heard,
    async say(...messages: unknown[]) {
      for (const message of messages as OutputHelperMessage[]) {
        if (structured) own.emit('message', message);
        else own.stdin.write(serializeOutputHelperStdioMessage(message));
      }
      // A few turns of the event loop let the lines through the streams and the answers back.
      // Called without messages, `say` does nothing but wait.
      for (let turn = 0; turn < 5; turn++) await nextTurn();
    },
    async hangUp() {
      // A stream emits 'end' only after its data has been read, so this also waits until the
      // helper has taken in everything said before.
      if (structured) own.emit('disconnect');
      else await once(own.stdin.end(), 'end');
    },
  };
}

function createController(overrides: Partial<HelperOutputController> = {}) {
  // The `false` matters: with `true` the loop would take every message as dealt with and never
  // reach its own handling. Methods that are neither here nor in the overrides are missing despite
  // the cast below.
  const operations = {
    handleUpdateWorkSafetyMessage: vi.fn(() => false),
    disconnectUpdateWorkSafety: vi.fn(),
    dispose: vi.fn(async () => {}),
    postHelperSourceMessage: vi.fn(),
    ...overrides,
  };
  return operations as unknown as HelperOutputController & typeof operations;
}

function start(structured: boolean, overrides?: Partial<HelperOutputController>) {
  const parent = createProcess(structured);
  const channel = createParentChannel(parent.own);
  const controller = createController(overrides);
  const quit = vi.fn();
  installHelperMessageHandlers({ channel, controller, quit });
  return { parent, channel, controller, quit };
}

const invoke = (requestId: number | null, command: string, payload: unknown = null) => ({
  type: 'output-helper:invoke',
  requestId,
  command,
  payload,
});
/**
 * Written out rather than imported, so that a changed version has to be changed here as well.
 */
const versions = { imageConsumerProtocolVersion: 2, programSessionAbi: 2, configurationProtocolVersion: 2 };

describe.each([
  ['lines on the standard streams', false],
  ['a message channel', true],
])('over %s', (_, structured) => {
  test('requests are answered as they are done, whatever came before them', async () => {
    // Replaced by the real resolver once request 1 reaches the controller, which lets the test
    // decide when that request is done.
    let accept: (receipt: unknown) => void = () => {};
    const { parent } = start(structured, {
      getOutputStatus: () => ({ error: null }),
      configureFromParent: () => new Promise((resolve) => (accept = resolve)),
      runDebugCommand: () => {
        throw Object.assign(new Error('Not now.'), { code: 'BUSY' });
      },
    });
    // 'constructor' is found on any plain object through its prototype, so this request shows that
    // only the command table's own entries count.
    await parent.say(
      invoke(1, 'configure-output', {}),
      invoke(2, 'get-status'),
      invoke(3, 'run-debug-command'),
      invoke(4, 'constructor'),
    );
    accept({ state: 'accepted' });
    await parent.say();
    const type = 'output-helper:response';
    expect(parent.heard).toHaveLength(5);
    expect(parent.heard[0]).toEqual({ type: 'output-helper:ready', ...versions });
    expect(parent.heard.slice(1)).toEqual(
      expect.arrayContaining([
        { type, requestId: 1, result: { state: 'accepted' } },
        { type, requestId: 2, result: { error: null } },
        { type, requestId: 3, error: 'Not now.', errorCode: 'BUSY' },
        { type, requestId: 4, error: 'Unknown output helper command: constructor', errorCode: null },
      ]),
    );
    // Request 1 came first but is answered last, since it was held back until `accept`. The others
    // did not wait for it; their order among themselves is left open above.
    expect(parent.heard.at(-1)).toMatchObject({ requestId: 1 });
  });

  test('what it asks its parent ends with the answer, or with the line', async () => {
    const { parent, channel, controller, quit } = start(structured);
    // The channel numbers its requests from 1, so the three calls here get 1, 2 and 3, which the
    // answers below refer to.
    const answered = channel.invoke('audio-capture', 'text');
    // The expectation is attached before the refusal arrives; a promise rejected without a handler
    // would count as an unhandled rejection.
    const refused = expect(channel.invoke('take-back-focus')).rejects.toThrow('No window.');
    const lost = expect(channel.invoke('audio-capture')).rejects.toThrow('Helper parent channel closed.');
    const type = 'output-helper:parent-response';
    // Answers come in another order than the requests, and 9 belongs to none: it has to pass
    // without effect. Request 3 stays open.
    await parent.say(
      { type, requestId: 2, error: 'No window.', result: null },
      { type, requestId: 1, error: null, result: 'done' },
      { type, requestId: 9, error: null, result: 'nobody asked' },
    );
    expect(parent.heard[1]).toEqual({
      type: 'output-helper:parent-invoke',
      requestId: 1,
      command: 'audio-capture',
      payload: 'text',
    });
    await expect(answered).resolves.toBe('done');
    await refused;

    await parent.hangUp();
    await lost;
    expect(controller.disconnectUpdateWorkSafety).toHaveBeenCalledOnce();
    expect(quit).toHaveBeenCalledOnce();
    expect(channel.send({ type: 'output-helper:status', status: null })).toBe(false);
    // A request made after the loss resolves with a failure to read, whereas the one that was
    // under way when the line ended is rejected.
    await expect(channel.invoke('audio-capture')).resolves.toEqual({
      ok: false,
      error: 'Helper parent channel is unavailable.',
    });
  });

  // Each case gives the end of the title, how `dispose` goes and the reply expected. A failed
  // clean-up changes the reply, but not that the helper quits.
  test.each([
    ['', async () => {}, { result: null }],
    [
      ', even when its clean-up fails',
      () => Promise.reject(new Error('Stuck.')),
      { error: 'Stuck.', errorCode: null },
    ],
  ])('"shutdown" is answered and ends the helper%s', async (_, dispose, reply) => {
    const { parent, quit } = start(structured, { dispose });
    // The null id is handed back as it came, like any other.
    await parent.say(invoke(null, 'shutdown'));
    expect(parent.heard.at(-1)).toEqual({ type: 'output-helper:response', requestId: null, ...reply });
    // The count is left open, because `quit` may be asked more than once.
    expect(quit).toHaveBeenCalled();
  });
});
