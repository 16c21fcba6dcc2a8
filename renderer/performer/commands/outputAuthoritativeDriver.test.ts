import { expect, test, vi } from 'vitest';
import type { AcousticModelSubscription, OutputAuthoritativeBootstrap, OutputPortTransport } from '#shared';
import { createOutputAuthoritativeDriver } from './outputAuthoritativeDriver';

/** A line whose port comes and goes by hand; commands wait for it, as they do on the real one. */
function createLine() {
  const posted: { type: string; payload: Record<string, unknown> }[] = [];
  const transfers: unknown[] = [];
  const messageListeners = new Set<(message: unknown) => void>();
  const connectionListeners = new Set<(connection: { generation: number; reconnected: boolean }) => void>();
  let generation = 0;
  let isConnected = false;
  const transport = {
    isConnected: () => isConnected,
    postMessage(message: unknown, transfer: unknown) {
      posted.push(message as (typeof posted)[number]);
      transfers.push(transfer);
    },
    onMessage(listener: (message: unknown) => void) {
      messageListeners.add(listener);
      return () => messageListeners.delete(listener);
    },
    onConnected(listener: Parameters<OutputPortTransport['onConnected']>[0]) {
      connectionListeners.add(listener);
      return () => connectionListeners.delete(listener);
    },
  } as unknown as OutputPortTransport;
  return {
    transport,
    transfers,
    /** What was posted since the last look. */
    takePosted: () => posted.splice(0),
    connect() {
      isConnected = true;
      const connection = { generation: ++generation, reconnected: generation > 1 };
      for (const listener of connectionListeners) listener(connection);
    },
    say(type: string, payload: unknown) {
      for (const listener of messageListeners) listener({ type, payload });
    },
  };
}

const bootstrap = { performerActive: true } as OutputAuthoritativeBootstrap;
const registration = { available: true, runtimeGeneration: 1 };

function createDriver() {
  const bound: (AcousticModelSubscription | null)[] = [];
  const accept = vi.fn(({ sequence }: { sequence: number }) => sequence === 1);
  const driver = createOutputAuthoritativeDriver({
    acousticMirror: { bind: (subscription) => bound.push(subscription), accept },
  });
  return { driver, bound, accept, line: createLine() };
}

test('a new port is told the show, the export and the subscription anew, in this order', () => {
  const { driver, bound, line } = createDriver();
  driver.connectTransport(line.transport);
  driver.sendBootstrap(bootstrap);
  driver.registerStructureExportProducer(registration);
  driver.subscribeAcousticModels('spout:1');
  expect(line.takePosted()).toEqual([]);

  line.connect();
  const first = line.takePosted();
  expect(first.map(({ type }) => type)).toEqual([
    'output-authoritative-bootstrap',
    'structure-export-producer-registration',
    'acoustic-model-subscription',
  ]);
  expect(first[0]?.payload).toEqual(bootstrap);
  line.connect();
  const [replay, , subscription] = line.takePosted();
  expect(replay?.payload).toEqual(bootstrap);
  expect(subscription?.payload.subscriptionId).not.toBe(first[2]?.payload.subscriptionId);
  expect(bound.at(-1)).toEqual(subscription?.payload);
  expect(driver.getDiagnostics()).toMatchObject({
    bootstrapInitialSendCount: 1,
    bootstrapReconnectReplayCount: 1,
    lastReplaySource: 'driver-reconnect',
  });

  // Another line has never heard of the show.
  const next = createLine();
  driver.connectTransport(next.transport);
  next.connect();
  expect(next.takePosted()[0]?.payload).toEqual(bootstrap);
  line.connect();
  expect(line.takePosted()).toEqual([]);
});

test('a change of subscription ends the old one, and what the mirror takes is acknowledged', () => {
  const { driver, line } = createDriver();
  driver.connectTransport(line.transport);
  line.connect();
  expect([driver.subscribeAcousticModels('spout:1'), driver.subscribeAcousticModels('spout:1')]).toEqual([
    true,
    false,
  ]);
  driver.subscribeAcousticModels('spout:2');
  expect(line.takePosted().map(({ payload }) => [payload.sinkSessionId, payload.enabled])).toEqual([
    ['spout:1', true],
    ['spout:1', false],
    ['spout:2', true],
  ]);
  const event = { sinkSessionId: 'spout:2', subscriptionId: 'a', streamGeneration: 1, bootstrapEpoch: 1 };
  line.say('acoustic-model-event', { ...event, sequence: 1, kind: 'opened' });
  line.say('acoustic-model-event', { ...event, sequence: 9, kind: 'opened' });
  expect(line.takePosted()).toEqual([{ type: 'acoustic-model-ack', payload: { ...event, sequence: 1 } }]);
});

test('what the stage says reaches everybody, one failing listener or not', () => {
  const { driver, line } = createDriver();
  driver.connectTransport(line.transport);
  const onStatus = vi.fn();
  driver.onStatus(() => {
    throw new Error('not my day');
  });
  driver.onStatus(async () => Promise.reject(new Error('nor mine')));
  const stop = driver.onStatus(onStatus);
  line.say('output-authoritative-status', { bootstrapEpoch: 2, recoveryEpoch: 1 });
  line.say('output-authoritative-status', { bootstrapEpoch: -1, recoveryEpoch: 2.5 });
  line.say('toString', {});
  stop();
  line.say('output-authoritative-status', null);
  expect(onStatus).toHaveBeenCalledTimes(2);
  expect(driver.getDiagnostics()).toMatchObject({ bootstrapEpoch: 2, recoveryEpoch: 1 });
});

test('commands and samples wait for a port, and a sample gives its bytes away', () => {
  const { driver, line } = createDriver();
  driver.sendCommand('controls:live-sync', {});
  expect(driver.sendStructureExportSampleResponse({ kind: 'no-frame' })).toBe(false);
  driver.connectTransport(line.transport);
  driver.sendCommand('controls:live-sync', { controls: {} }, { domain: 'controls', requestId: 3 });
  driver.sendCommand('', {});
  const payload = new Uint8Array([1, 2, 3]);
  expect(driver.sendStructureExportSampleResponse({ kind: 'sample', state: { payload } })).toBe(true);
  expect(line.takePosted()).toEqual([
    {
      type: 'output-authoritative-command',
      payload: {
        commandType: 'controls:live-sync',
        domain: 'controls',
        requestId: 3,
        payload: { controls: {} },
      },
    },
    { type: 'structure-export-sample-response', payload: { kind: 'sample', state: { payload } } },
  ]);
  expect(line.transfers.at(-1)).toEqual([payload.buffer]);
});
