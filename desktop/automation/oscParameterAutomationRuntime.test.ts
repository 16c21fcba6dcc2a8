/*
 * Tests the automation runtime in two ways. Most tests replace port, clock and timer with objects
 * that they step by hand, so that pacing, echoes and failures are exact and need no waiting. The
 * tests on the wire use real sockets on the loopback address and poll the status, since datagrams
 * bring no reply. The Bonjour advertiser is tested apart, with an announce function that only
 * records.
 */
import { once } from 'node:events';
import { createServer } from 'node:net';
import { afterEach, describe, expect, test, vi } from 'vitest';
import {
  findPerformerParameterAutomationOscQueryNode,
  type OscArgument,
  type OscQueryNode,
  type ParameterAutomationCommand,
  PERFORMER_PARAMETER_AUTOMATION_DEFINITIONS,
} from '#shared';
import { openOscPeer, oscDatagram } from './oscDatagram.fixture';
import { createOscParameterAutomationRuntime } from './oscParameterAutomationRuntime';
import type { OscPortEvents } from './oscPort';
import { createOscQueryBonjourAdvertiser } from './oscQueryAdvertiser';
import type { AnnouncedService, AnnouncementEvents } from './serviceAnnouncement';

/**
 * Repeats the check until it no longer throws, for at most 20 seconds.
 */
const eventually = (check: () => void) => vi.waitFor(check, 20_000);
const f = (value: number): OscArgument => ({ type: 'f', value });

/**
 * Stands in for both the query server and the advertiser. The cast to never lets one status fit
 * both types, and whenWithdrawn resolves at once so that nobody waits for it.
 */
const closed = {
  open: vi.fn(),
  close: vi.fn(),
  getStatus: () => ({ state: 'closed' }) as never,
  whenWithdrawn: async () => {},
};

/** A runtime whose port, clock and timer the test holds in its hand. */
function playWithHands(options: Parameters<typeof createOscParameterAutomationRuntime>[0] = {}) {
  const sent: string[] = [];
  const commands: ParameterAutomationCommand[] = [];
  // Holds the events of every port opened so far: the last is the current one, while earlier ones
  // let a test deliver late news.
  const ports: OscPortEvents[] = [];
  const clock = { ms: 0 };
  // Only the latest timer is held, so a test that reads it must have no other running.
  let timer: { callback(): void; delayMs: number } | null = null;
  let sendError: Error | null = null;
  const runtime = createOscParameterAutomationRuntime({
    now: () => clock.ms,
    // The object doubles as the timer's handle. It must not be null, which the pacer takes for "no
    // timer".
    setTimer: (callback, delayMs) => (timer = { callback, delayMs }),
    clearTimer: () => {
      timer = null;
    },
    publishCommand: (command) => commands.push(command),
    openPort(_, events) {
      ports.push(events);
      return {
        send({ address, args }, host, port, onSent) {
          sent.push(`${host}:${port}${address} ${args.map(({ value }) => value)}`);
          // Answers before send returns, so the status is settled as soon as a report call comes
          // back.
          onSent(sendError);
        },
        close() {},
      };
    },
    createOscQueryServer: () => closed,
    createBonjourAdvertiser: () => closed,
    ...options,
  });
  return {
    runtime,
    sent,
    commands,
    clock,
    ports,
    readTimer: () => timer,
    // Stays in force for every later send until it is set to null.
    failToSend: (error: Error | null) => (sendError = error),
    receive: (path: string, ...args: OscArgument[]) =>
      ports.at(-1)!.onMessage({ address: `/tessel/${path}`, args }),
    // The port held by hand never becomes ready by itself, so onReady is called here.
    open(osc: object = {}) {
      runtime.configure({ osc: { enabled: true, ...osc } });
      ports.at(-1)!.onReady();
    },
  };
}

describe('values', () => {
  test('leave once in a period, the newest of each, and triggers at once and in order', () => {
    const { commands, open, receive, readTimer, runtime } = playWithHands();
    open();
    receive('control/densityGain', f(1));
    receive('control/bloomStrength', f(0.5));
    receive('control/densityGain', f(1.2));
    expect(commands).toEqual([]);
    expect(readTimer()?.delayMs).toBe(8);
    readTimer()!.callback();
    // The map keeps a key's first position when its value is replaced, so densityGain still comes
    // first although its sequence is 3. splice(0) also empties the list for the second half.
    expect(commands.splice(0)).toMatchObject([
      { key: 'densityGain', value: 1.2, sequence: 3 },
      { key: 'bloomStrength', value: 0.5, sequence: 2 },
    ]);
    expect(readTimer()).toBeNull();

    // The azimuth waits for the timer until the first trigger pushes it out ahead of itself. Two
    // equal triggers both get through.
    receive('camera/orbit/azimuth', f(3));
    receive('preset/next');
    receive('preset/next');
    expect(commands.map(({ key }) => key)).toEqual(['cameraOrbitAzimuth', 'presetNext', 'presetNext']);
    // Three messages in each half make six accepted; the one coalesced is densityGain 1, replaced
    // by 1.2 before it went out.
    expect(runtime.getStatus()).toMatchObject({ acceptedCommandCount: 6, coalescedCommandCount: 1 });
  });

  test('that wait are lost with the port', () => {
    const { commands, open, receive, readTimer, runtime } = playWithHands({
      initialConfig: { maxDispatchHz: 1 },
    });
    open();
    receive('control/densityGain', f(1));
    // One dispatch a second makes a period of 1000 ms.
    expect(readTimer()?.delayMs).toBe(1000);
    runtime.configure({ enabled: false });
    // The waiting value is dropped, not flushed: the timer is gone and no command was published.
    expect(readTimer()).toBeNull();
    expect(commands).toEqual([]);
  });
});

describe('a controller with feedback', () => {
  const feedback = { outputEnabled: true, outputPort: 9000 };

  test('hears the whole state first, then only what changes', async () => {
    const { open, runtime, sent } = playWithHands({ findAddress: async () => '10.0.0.7' });
    // Reported before there is a port, so nothing goes out yet. Of these four values only
    // densityGain and bloomEnabled reach the controller later, with true sent as 1.
    runtime.reportControllerValues({
      densityGain: 1,
      bloomEnabled: true,
      cameraLocked: true,
      presetNext: true,
    });
    open(feedback);
    const host = '127.0.0.1:9000/tessel/control';
    expect(sent.splice(0)).toEqual([`${host}/densityGain 1`, `${host}/bloomEnabled 1`]);
    // densityGain is unchanged, so only one message is sent.
    expect(runtime.reportControllerValues({ densityGain: 1, bloomEnabled: false })).toBe(1);
    expect(sent.splice(0)).toEqual([`${host}/bloomEnabled 0`]);
    // A name takes a lookup, unlike an IPv4 address. Until it is answered there is no receiver:
    // the next report sends 0 messages, but its value is part of the whole state that follows.
    runtime.configure({ osc: { outputHost: 'desk' } });
    expect(runtime.reportControllerValues({ densityGain: 2 })).toBe(0);
    await eventually(() =>
      expect(sent).toEqual([
        '10.0.0.7:9000/tessel/control/densityGain 2',
        '10.0.0.7:9000/tessel/control/bloomEnabled 0',
      ]),
    );
    // Two messages at first, one change and two for the new host make 5, so the count outlives a
    // change of controller.
    expect(runtime.getStatus().osc.output).toMatchObject({ state: 'ready', sentMessageCount: 5 });
    // Ends the repeated lookups, which run on real timers here.
    await runtime.dispose();
  });

  test('may echo everything, even late, and moves nothing; what it says itself counts', () => {
    const { open, runtime, receive, clock } = playWithHands();
    open(feedback);
    const count = () => runtime.getStatus().acceptedCommandCount;
    for (const value of [0.1, 0.2, 0.3]) {
      runtime.reportControllerValues({ densityGain: value });
      clock.ms += 16;
    }
    // All three echoes arrive after the last value was sent, the oldest 48 ms after its own
    // sending. 0.30000001 still matches 0.3, as they differ by less than 0.00001.
    for (const value of [0.1, 0.2, 0.30000001]) receive('control/densityGain', f(value));
    expect(count()).toBe(0);
    // After another 101 ms the same 0.3 is no longer taken for an echo and counts as input.
    clock.ms += 101;
    receive('control/densityGain', f(0.3));
    expect(count()).toBe(1);

    // A strobe: each state is answered, and soon comes again.
    for (const value of [1, 0, 1, 0]) {
      // The third step brings 1 again only 32 ms after 1 was reported, yet it must count. With the
      // one command from before, the four steps make 5.
      receive('control/bloomEnabled', { type: 'i', value });
      runtime.reportControllerValues({ bloomEnabled: value === 1 });
      clock.ms += 16;
    }
    expect(count()).toBe(5);
  });

  test('that can’t be reached is tried again with the next change', () => {
    const { open, runtime, sent, failToSend } = playWithHands();
    open(feedback);
    failToSend(new Error('unknown host'));
    runtime.reportControllerValues({ densityGain: 1 });
    // Only the output is in error; receiving goes on.
    expect(runtime.getStatus().osc).toMatchObject({
      state: 'ready',
      output: { state: 'error', lastErrorMessage: 'unknown host', sentMessageCount: 0 },
    });
    failToSend(null);
    // The value is the same as before, but goes out again because the failed attempt doesn't count
    // as told.
    runtime.reportControllerValues({ densityGain: 1 });
    expect(sent).toHaveLength(2);
    expect(runtime.getStatus().osc.output).toMatchObject({ state: 'ready', lastErrorMessage: null });
  });
});

test('a port ends with a fatal failure, and only then', () => {
  const { open, ports, runtime } = playWithHands();
  open();
  // Once the port is ready, an error without a code counts as one rejected message and leaves the
  // port open. The EPERM below ends it.
  ports[0]!.onError(new Error('no message'));
  expect(runtime.getStatus()).toMatchObject({
    osc: { state: 'ready' },
    rejectedCommandCount: 1,
    lastRejectionReason: 'osc-decode-error',
  });
  ports[0]!.onError(Object.assign(new Error('not allowed'), { code: 'EPERM' }));
  expect(runtime.getStatus()).toMatchObject({ osc: { state: 'error' }, lastErrorMessage: 'not allowed' });
  // Even an empty change of settings opens a port again after a failure.
  runtime.configure({});
  expect(runtime.getStatus().osc.state).toBe('opening');
  // The first port has been replaced, so its news must not make the second one ready.
  ports[0]!.onReady();
  expect(runtime.getStatus().osc.state).toBe('opening');
  // Before a port is ready, even an error without a code ends it.
  ports[1]!.onError(new Error('any'));
  expect(runtime.getStatus().osc.state).toBe('error');
});

test('a report of the main window’s MIDI is taken as far as it makes sense', () => {
  const { runtime } = playWithHands({ initialConfig: { midi: { enabled: true, selectedInputId: 'pads' } } });
  // The blank name gives way to the id, and the entries without an id or of the wrong type vanish.
  // "none" is no list, so the previous empty outputs stay; the number 4 is no message and becomes
  // null. The state is left out and follows from the settings.
  const status = runtime.reportMidiStatus({
    inputCount: 2,
    inputs: [{ id: ' a ', name: ' ' }, { name: 'nameless' }, 3],
    outputs: 'none',
    lastErrorMessage: 4,
  }).midi;
  expect(status).toMatchObject({
    state: 'permission-needed',
    selectedInputId: 'pads',
    inputCount: 2,
    inputs: [{ id: 'a', name: 'a', manufacturer: null }],
    outputs: [],
    lastErrorMessage: null,
  });
  // A report of null changes no count: the 2 comes from the report before.
  expect(runtime.reportMidiStatus(null).midi.inputCount).toBe(2);
});

test('the announcement follows the port, and late news of an old one change nothing', async () => {
  const announced: { service: AnnouncedService; events: AnnouncementEvents }[] = [];
  const withdraw = vi.fn(async () => {});
  const advertiser = createOscQueryBonjourAdvertiser({
    publishStatus: () => {},
    announce(service, events) {
      announced.push({ service, events });
      return withdraw;
    },
  });
  // A disabled advertiser announces nothing, which is why announced[0] below belongs to the second
  // call.
  expect(advertiser.open({ enabled: false }).state).toBe('disabled');
  advertiser.open({ enabled: true, queryPort: 9102, oscHost: '10.0.0.2', oscPort: 9101 });
  // The service's own port is the query port; the OSC address travels in the txt record, where the
  // port number is text.
  expect(announced[0]!.service).toEqual({
    name: 'Tessel Parameter Automation',
    type: 'oscjson',
    port: 9102,
    txt: {
      app: 'Tessel',
      role: 'parameter-automation',
      oscHost: '10.0.0.2',
      oscPort: '9101',
      oscTransport: 'UDP',
      path: '/',
    },
  });
  // The name may come back altered, here with "(2)", so the status takes it from the event and not
  // from the request.
  announced[0]!.events.onUp('Tessel Parameter Automation (2)._oscjson._tcp.local');
  expect(advertiser.getStatus()).toMatchObject({ state: 'ready', fqdn: expect.stringContaining('(2)') });
  advertiser.close('error');
  // Comes after the close and must neither restore the name nor replace the error state.
  announced[0]!.events.onUp('too late');
  await advertiser.whenWithdrawn();
  expect(withdraw).toHaveBeenCalledTimes(1);
  expect(advertiser.getStatus()).toMatchObject({ state: 'error', fqdn: null });
});

describe('on the wire', () => {
  // Run in reverse, so what was opened last ends first, the runtime before its peer. splice(0)
  // leaves the list empty for the next test.
  const endings: (() => unknown)[] = [];
  afterEach(async () => {
    for (const end of endings.splice(0).reverse()) await end();
  });

  async function openWire(osc: object = {}) {
    const peer = await openOscPeer();
    endings.push(peer.close);
    const commands: ParameterAutomationCommand[] = [];
    const runtime = createOscParameterAutomationRuntime({
      publishCommand: (command) => commands.push(command),
      // Nothing of a test leaves the machine.
      createBonjourAdvertiser: () => closed,
    });
    endings.push(runtime.dispose);
    // Out of the range from which the system gives ports away by itself.
    const listenPort = 20_000 + (peer.port % 5000) * 2;
    // Kept apart from the setup so that a test can occupy a port first, or open again after a
    // failure.
    const open = () => runtime.configure({ osc: { enabled: true, listenPort, ...osc } });
    const until = (state: string) => eventually(() => expect(runtime.getStatus().osc.state).toBe(state));
    return {
      peer,
      runtime,
      commands,
      listenPort,
      open,
      until,
      send: (d: Buffer) => peer.send(listenPort, d),
    };
  }

  test('every address that a client reads is accepted with a value from its range', async () => {
    const { runtime, listenPort, open, until, send } = await openWire({ advertiseOnLocalNetwork: true });
    open();
    await until('ready');
    await eventually(() => expect(runtime.getStatus().osc.query.state).toBe('ready'));
    // The query server listens one port above OSC. listenPort is even, so the two kinds of port
    // never meet: a peer at 50123 gives 20246 for OSC and 20247 for queries.
    const origin = `http://127.0.0.1:${listenPort + 1}`;
    const read = async (path: string, method = 'GET') => {
      const response = await fetch(origin + path, { method });
      const text = await response.text();
      // An empty body stays an empty string, since JSON.parse would throw on it.
      return { status: response.status, headers: response.headers, body: text && JSON.parse(text) };
    };
    const { body: root } = await read('/');
    expect(root).toEqual(findPerformerParameterAutomationOscQueryNode('/'));
    // A node with CONTENTS is a branch and is replaced by its leaves; one without is a leaf
    // itself.
    const leaves = (node: OscQueryNode): OscQueryNode[] =>
      node.CONTENTS ? Object.values(node.CONTENTS).flatMap(leaves) : [node];
    const nodes = leaves(root);
    const { length } = PERFORMER_PARAMETER_AUTOMATION_DEFINITIONS;
    expect(nodes).toHaveLength(length);
    for (const { FULL_PATH, TYPE = '', RANGE = [] } of nodes) {
      // Sends the maximum of each argument, or the last of its listed values where there is no
      // maximum. A node without RANGE is sent with no values.
      await send(oscDatagram(FULL_PATH, TYPE, ...RANGE.map(({ MAX, VALS }) => MAX ?? VALS!.at(-1)!)));
    }
    await eventually(() =>
      expect(runtime.getStatus()).toMatchObject({ acceptedCommandCount: length, rejectedCommandCount: 0 }),
    );

    // The address at which the client has reached it, and none that it doesn't know.
    expect((await read('/nowhere?host_info')).body).toMatchObject({
      OSC_IP: '127.0.0.1',
      OSC_PORT: listenPort,
    });
    const density = '/tessel/control/densityGain';
    // Attributes are matched in any case, and the first one decides: VALUE before FOO gives 204,
    // FOO before VALUE gives 400. A known attribute that the node lacks is 204, not an error. %63
    // is an encoded "c", and the slash at the end is ignored.
    for (const [path, status, body] of [
      [`${density}?type`, 200, { TYPE: 'f' }],
      [`${density}?VALUE&FOO`, 204, ''],
      [`${density}?FOO&VALUE`, 400, { error: 'unsupported-attribute' }],
      ['/tessel/control?TYPE', 204, ''],
      ['/tessel/%63ontrol/?FULL_PATH', 200, { FULL_PATH: '/tessel/control' }],
      ['/tessel/unknown', 404, { error: 'not-found' }],
    ] as const) {
      expect(await read(path)).toMatchObject({ status, body });
    }
    const refused = await read('/', 'POST');
    expect(refused).toMatchObject({ status: 405, body: { error: 'method-not-allowed' } });
    // The header is needed on refusals too, or a browser page from another origin could not read
    // the error.
    expect(refused.headers.get('access-control-allow-origin')).toBe('*');
    expect(await read('/', 'HEAD')).toMatchObject({ status: 200, body: '' });
    expect(await read('/', 'OPTIONS')).toMatchObject({ status: 204 });
  });

  test('nonsense is counted, and what follows still works', async () => {
    const { runtime, commands, open, until, send } = await openWire();
    open();
    await until('ready');
    await send(Buffer.from('no osc at all'));
    await send(Buffer.alloc(0));
    // The address takes 28 bytes, the tags 4 and the float 4. Cutting at 33 leaves a single byte
    // of the float.
    await send(oscDatagram('/tessel/control/densityGain', 'f', 1).subarray(0, 33));
    await send(oscDatagram('/tessel/control/densityGain', 's', 'much'));
    // A bundle with its eight-byte time tag and no elements is well formed but carries no message.
    await send(Buffer.concat([Buffer.from('#bundle\0'), Buffer.alloc(8)]));
    await send(oscDatagram('/tessel/preset/next', 'I'));
    // The trigger is sent last and has no argument data, yet arrives as true. It is the only
    // command, and the five datagrams before it make four rejections.
    await eventually(() => expect(commands).toMatchObject([{ key: 'presetNext', value: true }]));
    expect(runtime.getStatus()).toMatchObject({ osc: { state: 'ready' }, rejectedCommandCount: 4 });
  });

  test('a port that is taken says so, and opens once it is free', async () => {
    const { runtime, listenPort, open, until } = await openWire();
    const other = createOscParameterAutomationRuntime();
    other.configure({ osc: { enabled: true, listenPort } });
    // Waits until the other runtime is up, so that the port is surely taken when this one tries.
    await eventually(() => expect(other.getStatus().osc.query.state).toBe('ready'));
    open();
    await until('error');
    expect(runtime.getStatus().lastErrorMessage).toMatch(/EADDRINUSE/);
    // Must be awaited: opening again before the port is released would fail once more.
    await other.dispose();
    open();
    await until('ready');
  });

  test('OSC goes on where only the query port is taken', async () => {
    const { runtime, listenPort, open, until } = await openWire();
    // Occupies only the TCP port of the query server; the UDP port for OSC stays free.
    const other = createServer().listen(listenPort + 1, '127.0.0.1');
    endings.push(() => other.close());
    await once(other, 'listening');
    open();
    // The two states are independent: the query server reports its error while OSC becomes ready.
    await eventually(() => expect(runtime.getStatus().osc.query.state).toBe('error'));
    await until('ready');
  });
});
