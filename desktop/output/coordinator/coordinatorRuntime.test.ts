import { MessageChannel, type MessagePort } from 'node:worker_threads';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { PortMessage } from '#shared';
import { createCoordinatorRuntime } from './coordinatorRuntime';

type Payload = Record<string, unknown>;

const opened: MessagePort[] = [];
const onDiagnosticsChange = vi.fn();
const onStructureExportMessage = vi.fn();
let coordinator: ReturnType<typeof createCoordinatorRuntime>;

beforeEach(() => {
  vi.clearAllMocks();
  coordinator = createCoordinatorRuntime({ onDiagnosticsChange, onStructureExportMessage });
});
afterEach(() => {
  coordinator.dispose();
  for (const port of opened.splice(0)) port.close();
});

/** A page with a real port to the coordinator, and all that it has heard. */
function connect(role: 'source' | 'sink', generation = 1) {
  const { port1, port2 } = new MessageChannel();
  opened.push(port1, port2);
  const heard: PortMessage<Payload>[] = [];
  port1.on('message', (message) => heard.push(message));
  let isOpen = true;
  port1.on('close', () => (isOpen = false));
  const port = {
    on: (name: string, listener: (event?: unknown) => void) =>
      port2.on(name, (data) => listener(name === 'message' ? { data } : undefined)),
    postMessage: (message: unknown) => port2.postMessage(message),
    close: () => port2.close(),
  };
  const accepted = coordinator.connectPort({ role, sink: 'syphon', port: port as never, generation });
  return {
    accepted,
    heard,
    isOpen: () => isOpen,
    close: () => port1.close(),
    say: (type: string, payload: Payload | null = null) => port1.postMessage({ type, payload }),
    types: () => heard.map(({ type }) => type),
    last: (type: string) => heard.findLast((message) => message.type === type)?.payload,
  };
}
type Page = ReturnType<typeof connect>;

/** Until every message under way has arrived, and diagnostics that may wait have been told. */
async function settle() {
  await new Promise((resolve) => setTimeout(resolve, 60));
  for (let turn = 0; turn < 10; turn++) await new Promise((resolve) => setImmediate(resolve));
}
const readSink = () => coordinator.getDiagnostics().sinks.syphon;

/** Lets a stage page open a session, and acknowledge what it shows. */
async function openSession(stage: Page, bootstrapEpoch = 1) {
  stage.say('stage-ready', { sink: 'syphon' });
  await settle();
  const { sinkSessionId } = stage.last('stage-bootstrap')!;
  stage.say('stage-bootstrap-ack', { sinkSessionId, bootstrapEpoch });
  await settle();
  return sinkSessionId as string;
}

const bootstrap = { authorityMode: 'output-stage-authoritative', controls: { densityGain: 1 } };
const setDensity = (densityGain: number, requestId: number) => ({
  commandType: 'controls:live-sync',
  domain: 'controls',
  requestId,
  payload: { controls: { densityGain } },
});

describe('a stage page', () => {
  test('that comes late or comes back is told where the show stands; one that was there hears each command once', async () => {
    const source = connect('source');
    source.say('output-authoritative-command', setDensity(0, 1));
    source.say('output-authoritative-bootstrap', bootstrap);
    source.say('output-authoritative-command', setDensity(2, 2));
    await settle();

    const stage = connect('sink');
    stage.say('stage-ready', { sink: 'syphon' });
    await settle();
    expect(stage.types()).toEqual(['stage-bootstrap', 'output-authoritative-bootstrap']);
    const { sinkSessionId } = stage.last('stage-bootstrap')!;
    expect(sinkSessionId).toMatch(/^syphon:[0-9a-f-]{36}$/);
    expect(stage.last('output-authoritative-bootstrap')).toEqual({
      ...bootstrap,
      replay: true,
      sink: 'syphon',
      sinkSessionId,
    });
    source.say('output-authoritative-command', setDensity(3, 3));
    await settle();
    expect(stage.types()).not.toContain('output-authoritative-command');

    for (const bootstrapEpoch of [1, 1, 0]) {
      stage.say('stage-bootstrap-ack', { sinkSessionId, bootstrapEpoch });
    }
    await settle();
    const replayed = stage.last('output-authoritative-command')!;
    expect(replayed).toMatchObject({ ...setDensity(3, 3), sinkSessionId });
    source.say('output-authoritative-command', setDensity(4, 4));
    await settle();
    expect(stage.heard.slice(2).map(({ payload }) => payload.requestId)).toEqual([3, 4]);
    expect(readSink()).toMatchObject({ bootstrapped: true, bootstrapCount: 1, lastAckedBootstrapEpoch: 1 });

    stage.close();
    await settle();
    expect(readSink()).toMatchObject({ connected: false, bootstrapped: false, sinkSessionId });
    const again = connect('sink', 2);
    await openSession(again, 2);
    expect(again.last('stage-bootstrap')!.sinkSessionId).not.toBe(sinkSessionId);
    // The same command under the same id: a page that has applied it knows it.
    expect(again.last('output-authoritative-command')!.commandId).toBe(
      stage.last('output-authoritative-command')!.commandId,
    );
  });

  test('is heard only within its present session, and counted frame by frame', async () => {
    const source = connect('source');
    source.say('output-authoritative-bootstrap', bootstrap);
    const stage = connect('sink');
    const former = await openSession(stage);
    const sinkSessionId = await openSession(stage);
    onDiagnosticsChange.mockClear();
    const canonicalLive = { phase: 'live' };
    for (const session of [former, null, sinkSessionId]) {
      stage.say('output-authoritative-status', { sinkSessionId: session, canonicalLive });
      stage.say('output-authoritative-telemetry', { sinkSessionId: session });
      stage.say('stage-rendered', {
        sinkSessionId: session,
        frameSequence: 7,
        renderRequestedAtMs: 100,
        renderCompletedAtMs: 140,
        coalescedRequestCount: -1,
      });
    }
    await settle();
    expect(source.types()).toEqual([
      'output-authoritative-status',
      'output-authoritative-telemetry',
      'stage-rendered',
    ]);
    expect(source.heard[0].payload).toMatchObject({ sink: 'syphon', sinkSessionId });
    expect(onDiagnosticsChange).toHaveBeenCalledOnce();
    expect(coordinator.getDiagnostics()).toMatchObject({
      sourceLiveState: { isLive: true, isPlaying: true },
      sinks: {
        syphon: {
          renderCount: 1,
          lastStageRenderLeadMs: 40,
          lastStageRenderCoalescedRequestCount: 0,
          authoritativeStatus: { canonicalLive },
        },
      },
    });
  });

  test('streams its feature models only while the main window has given it the show', async () => {
    const source = connect('source');
    const stage = connect('sink');
    const sinkSessionId = await openSession(stage, 0);
    const exchange = async () => {
      source.say('acoustic-model-subscription', { sinkSessionId, enabled: true });
      source.say('acoustic-model-ack', { sinkSessionId: 'another' });
      source.say('acoustic-model-event', { sinkSessionId });
      stage.say('acoustic-model-event', { sinkSessionId, kind: 'opened' });
      await settle();
      return [stage.heard.splice(0).map(({ type }) => type), source.heard.splice(0).map(({ type }) => type)];
    };
    stage.heard.length = 0;
    expect(await exchange()).toEqual([[], []]);
    source.say('output-authoritative-bootstrap', bootstrap);
    await settle();
    stage.heard.length = 0;
    expect(await exchange()).toEqual([['acoustic-model-subscription'], ['acoustic-model-event']]);
  });
});

test('of two ports for one place the newer one counts, and a new main window starts a new show', async () => {
  const first = connect('source', 5);
  first.say('output-authoritative-bootstrap', bootstrap);
  await settle();
  const older = connect('source', 3);
  await settle();
  expect([older.accepted, older.isOpen(), first.isOpen()]).toEqual([false, false, true]);
  expect(coordinator.getDiagnostics().sourceRuntimeAuthorityMode).toBe('output-stage-authoritative');

  expect(connect('source', 5).accepted).toBe(true);
  await settle();
  expect(first.isOpen()).toBe(false);
  expect(coordinator.getDiagnostics()).toMatchObject({
    sourceConnected: true,
    sourceRuntimeAuthorityMode: null,
  });
  const stage = connect('sink');
  await openSession(stage);
  expect(stage.types()).toEqual(['stage-bootstrap']);

  coordinator.disconnectPort('sink', 'syphon');
  coordinator.disconnectPort('sink', 'spout');
  coordinator.disconnectPort('source');
  await settle();
  expect(stage.isOpen()).toBe(false);
  expect(coordinator.getDiagnostics().sourceConnected).toBe(false);
  expect(readSink().connected).toBe(false);
});

test('the structure export reaches who produces the sound now, and hears from nobody else', async () => {
  const source = connect('source');
  const stage = connect('sink');
  const sinkSessionId = await openSession(stage, 2);
  source.say('structure-export-producer-registration', { available: true, runtimeGeneration: 1 });
  const register = (available: boolean, bootstrapEpoch: unknown, session = sinkSessionId) =>
    stage.say('structure-export-producer-registration', {
      sinkSessionId: session,
      bootstrapEpoch,
      available,
    });
  register(true, 1);
  register(true, 'x');
  register(false, 1);
  register(true, 2, 'another');
  register(true, 2);
  register(false, 3);
  await settle();
  expect(
    onStructureExportMessage.mock.calls.map(([{ producerRole, payload }]) => [
      producerRole,
      payload.available,
      payload.bootstrapEpoch,
    ]),
  ).toEqual([
    ['local', true, undefined],
    ['stage', true, 2],
    ['stage', false, 3],
  ]);

  const ask = (request: Payload) =>
    coordinator.postStructureExportSampleRequest({ payload: { id: 1 }, ...request });
  expect(ask({ producerRole: 'local' })).toBe(true);
  expect(ask({ producerRole: 'stage', sink: 'syphon', sinkSessionId })).toBe(true);
  expect(ask({ producerRole: 'stage', sink: 'syphon', sinkSessionId: 'another' })).toBe(false);
  expect(ask({ producerRole: 'stage', sink: 'spout', sinkSessionId })).toBe(false);
  await settle();
  expect(stage.last('structure-export-sample-request')).toEqual({ id: 1 });
  expect(source.last('structure-export-sample-request')).toEqual({ id: 1 });
});
