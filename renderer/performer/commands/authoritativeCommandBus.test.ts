import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  type CameraCommandPayload,
  createCanonicalAuthoritativeStatus,
  type ReportedAuthoritativeStatus,
} from '#shared';
import type { OutputMetrics } from '../status/outputMetrics';
import { createAuthoritativeCommandBus } from './authoritativeCommandBus';
import { REQUEST_ID_BLOCK_SIZE, REQUEST_ID_UPPER_BOUND_STORAGE_KEY } from './authoritativeRequestIds';

let frames: (() => void)[] = [];
beforeEach(() => {
  frames = [];
  vi.stubGlobal('requestAnimationFrame', (callback: () => void) => frames.push(callback));
  vi.stubGlobal('cancelAnimationFrame', (frame: number) => {
    frames[frame - 1] = () => {};
  });
});
afterEach(() => {
  vi.unstubAllGlobals();
});
const drawFrame = () => {
  for (const callback of frames.splice(0)) callback();
};

function createBus(storedBound?: string) {
  const stored = new Map(
    storedBound === undefined ? [] : [[REQUEST_ID_UPPER_BOUND_STORAGE_KEY, storedBound]],
  );
  const sent: { type: string; requestId: number | null; payload: unknown }[] = [];
  const metrics: OutputMetrics = {};
  const told: Record<string, (payload: never) => unknown> = {};
  const listen = (name: string) => (listener: (payload: never) => unknown) => {
    told[name] = listener;
    return () => delete told[name];
  };
  const authority = {
    authorityMode: 'output-stage-authoritative' as const,
    authoritativeSessionMode: 'external-helper' as const,
    stageSyncEnabled: true,
  };
  const sendCommand = vi.fn((type: string, payload: unknown, options?: { requestId?: number | null }) => {
    sent.push({ type, requestId: options?.requestId ?? null, payload });
  });
  const onStageStatus = vi.fn();
  const bus = createAuthoritativeCommandBus({
    driver: {
      sendCommand,
      onStatus: listen('status'),
      onTelemetry: listen('telemetry'),
      onRendered: listen('rendered'),
      onDiagnostics: listen('diagnostics'),
    } as never,
    readAuthority: () => authority,
    onStageStatus,
    publishMetrics: (fields) => Object.assign(metrics, fields),
    requestIdStorage: {
      getItem: (key) => stored.get(key) ?? null,
      setItem: (key, value) => void stored.set(key, value),
    },
  });
  bus.subscribeDriverEvents();
  return {
    bus,
    sent,
    metrics,
    authority,
    sendCommand,
    onStageStatus,
    readBound: () => stored.get(REQUEST_ID_UPPER_BOUND_STORAGE_KEY),
    say: (name: 'status' | 'telemetry' | 'rendered', payload: unknown) => told[name]!(payload as never),
  };
}

const status = (fields: Partial<Parameters<typeof createCanonicalAuthoritativeStatus>[0]> = {}) =>
  createCanonicalAuthoritativeStatus({
    sinkSessionId: 'spout:1',
    canonicalLive: {},
    ...fields,
  }) as ReportedAuthoritativeStatus;
const change = (controls: object) => ({ controls, visualizationMethod: null, backgroundColor: null });
const view = (fov: number, transient?: true) =>
  ({
    cameraIntent: { mode: 'explicit', pose: { fov } },
    ...(transient && { transient }),
  }) as unknown as CameraCommandPayload;

test('numbers rise from one page to the next, and above all that the stage has applied', () => {
  const first = createBus();
  expect(
    first.bus.sendImmediateAuthoritativeCommand('device', 'live-input:set-device', {
      requestedLiveInputSelection: null,
    }),
  ).toMatchObject({ requestId: 1 });
  expect(first.readBound()).toBe(String(REQUEST_ID_BLOCK_SIZE));

  const next = createBus(first.readBound());
  next.bus.queueAuthoritativeCommand('controls', 'controls:live-sync', change({}));
  next.say('status', status({ appliedRequestIds: { controls: 5_000_000 } }));
  next.bus.queueAuthoritativeCommand('controls', 'controls:live-sync', change({}));
  expect(next.metrics.latestAuthoritativeRequests).toMatchObject({ controls: { requestId: 5_000_001 } });
  expect(next.readBound()).toBe(String(5_000_000 + REQUEST_ID_BLOCK_SIZE));
});

test.each([
  ['12a', 'Invalid persistent request-ID upper bound'],
  ['', 'Invalid persistent request-ID upper bound'],
  [String(Number.MAX_SAFE_INTEGER), 'Authoritative request-ID range exhausted'],
])('with a stored bound of "%s" nothing is sent', (bound, message) => {
  const { bus, sent, metrics } = createBus(bound);
  expect(() => bus.queueAuthoritativeCommand('controls', 'controls:live-sync', change({}))).toThrow(message);
  drawFrame();
  expect(sent).toEqual([]);
  expect(metrics.latestAuthoritativeRequests?.controls ?? null).toBeNull();
});

test('only the newest change of the controls leaves, with the next frame or a live start', () => {
  const { bus, sent, metrics, say } = createBus();
  bus.queueAuthoritativeCommand('controls', 'controls:live-sync', change({ a: 1 }));
  bus.queueAuthoritativeCommand('controls', 'controls:live-sync', change({ a: 2 }));
  expect(sent).toEqual([]);
  drawFrame();
  expect(sent).toMatchObject([{ requestId: 2, payload: { controls: { a: 2 } } }]);

  bus.queueAuthoritativeCommand('controls', 'controls:live-sync', change({ a: 3 }));
  bus.flushFrameCoherentAuthoritativeCommandsNow();
  drawFrame();
  expect(sent).toHaveLength(2);
  const readLatency = () => metrics.authoritativeInteractiveCommandLatencies?.controls;
  expect(readLatency()).toMatchObject({ requestId: 3, sentAtMs: expect.any(Number), appliedAtMs: null });
  say('rendered', { sinkSessionId: 'spout:1', renderedControlsRequestId: 3 });
  expect(readLatency()).toMatchObject({ appliedAtMs: expect.any(Number), renderedAtMs: expect.any(Number) });
});

test('a committed view leaves at once, of passing ones only the last', async () => {
  const { bus, sent } = createBus();
  bus.dispatchAuthoritativeCameraState(view(40));
  expect(sent).toHaveLength(1);
  bus.dispatchAuthoritativeCameraState(view(41, true));
  bus.dispatchAuthoritativeCameraState(view(42, true));
  expect(sent).toHaveLength(1);
  await Promise.resolve();
  expect(sent.map(({ payload }) => payload)).toEqual([view(40), view(42, true)]);
});

test('what could not be sent waits, unless something newer does', () => {
  const { bus, sent, sendCommand } = createBus();
  bus.queueAuthoritativeCommand('controls', 'controls:live-sync', change({ a: 1 }));
  sendCommand.mockImplementationOnce(() => {
    bus.queueAuthoritativeCommand('controls', 'controls:live-sync', change({ a: 2 }));
    throw new Error('The line is down.');
  });
  expect(() => bus.flushFrameCoherentAuthoritativeCommandsNow()).toThrow('The line is down.');
  sendCommand.mockImplementationOnce(() => {
    throw new Error('Still down.');
  });
  expect(() => bus.flushFrameCoherentAuthoritativeCommandsNow()).toThrow('Still down.');
  bus.flushFrameCoherentAuthoritativeCommandsNow();
  expect(sent).toMatchObject([{ requestId: 2, payload: { controls: { a: 2 } } }]);
});

test('a stage that is not ours to command hears nothing', () => {
  const { bus, sent, authority } = createBus();
  bus.queueAuthoritativeCommand('controls', 'controls:live-sync', change({}));
  authority.stageSyncEnabled = false;
  drawFrame();
  expect(
    bus.sendImmediateAuthoritativeCommand('liveInputToggle', 'live-input:stop', { desiredActive: false }),
  ).toBeNull();
  authority.stageSyncEnabled = true;
  bus.flushFrameCoherentAuthoritativeCommandsNow();
  expect(sent).toEqual([]);
});

test('a new session of the stage starts with a clean slate', () => {
  const { bus, metrics, onStageStatus, say } = createBus();
  say('status', status());
  say('status', status({ lastRenderedFrameSequence: 2 }));
  expect(onStageStatus).toHaveBeenCalledOnce();
  expect(metrics.authoritativeStageStatus?.lastRenderedFrameSequence).toBe(2);
  say('telemetry', { sinkSessionId: 'spout:1', performanceHudSnapshot: { fps: 60 }, auditEnabled: true });
  say('telemetry', { sinkSessionId: 'spout:1', performanceHudSnapshot: { fps: 59 } });
  say('telemetry', { sinkSessionId: 'spout:0', performanceHudSnapshot: { fps: 1 } });
  expect(metrics.authoritativeStageTelemetry).toMatchObject({
    performanceHudSnapshot: { fps: 59 },
    auditEnabled: true,
  });
  bus.sendImmediateAuthoritativeCommand('liveInputToggle', 'live-input:stop', { desiredActive: false });
  say('status', status({ sinkSessionId: 'spout:2' }));
  expect(metrics.latestAuthoritativeRequests?.liveInputToggle).toBeNull();
  expect(metrics.authoritativeStageTelemetry).toBeNull();
  bus.reset();
  expect(onStageStatus).toHaveBeenLastCalledWith(null);
});
