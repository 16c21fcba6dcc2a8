/*
 * Drives a native capture against a mocked bridge whose snapshots the tests push by hand. The
 * checks follow a capture from its opening to its end, and count how often the grant is given
 * back. Bridge, abort controller and push function are renewed before each test.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { PcmInputPreparation } from '#engine';
import type { CaptureGrant, CaptureStateSnapshot } from '#shared';
import { createCaptureError } from '#shared';
import { type NativeCaptureBridge, openNativeCaptureInput } from './nativeCaptureInput';

const GRANT: CaptureGrant = {
  version: 1,
  leaseId: 'lease',
  format: { sampleRate: 48000, channelCount: 2 },
};
const EPOCH = { sampleRate: 48000, channelCount: 2 };
/**
 * A timer runs after the promise callbacks already queued, so the closing chain has come to its
 * bridge call by then.
 */
const settle = () => new Promise((resolve) => setTimeout(resolve));

let push: (change: Partial<CaptureStateSnapshot>) => void;
let bridge: { [Name in keyof NativeCaptureBridge]: ReturnType<typeof vi.fn> };
let abort: AbortController;
const onEvent = vi.fn();

beforeEach(() => {
  onEvent.mockReset();
  abort = new AbortController();
  bridge = {
    open: vi.fn(async () => GRANT),
    prepare: vi.fn(async () => {}),
    start: vi.fn(async () => {}),
    stop: vi.fn(async () => {}),
    cancelOpen: vi.fn(async () => {}),
    subscribe: vi.fn((listener) => {
      // A snapshot belongs to this request and grant unless the change says otherwise. After
      // unsubscribing, a push reaches nobody.
      push = (change) => listener({ ...GRANT, requestId: 1, reason: null, capture: null, ...change });
      return () => (push = () => {});
    }),
  };
});

const open = () =>
  openNativeCaptureInput({
    bridge: bridge as unknown as NativeCaptureBridge,
    requestId: 1,
    selection: { type: 'system', label: '' },
    signal: abort.signal,
  });
async function start() {
  const input = await open();
  await input.prepare({ epoch: EPOCH, pcmPort: {}, onEvent } as unknown as PcmInputPreparation);
  // Uses the boundary that the input planned itself, the only type it accepts.
  await input.start(input.planStart().boundary);
  return input;
}

test('it runs until the desktop ends it, and gives its grant back once', async () => {
  const input = await start();
  expect(onEvent).toHaveBeenLastCalledWith({ type: 'started' });
  push({ phase: 'running', capture: { rms: 0.5 } as CaptureStateSnapshot['capture'] });
  // Neither an older request nor another lease may end this capture, though both report a fault.
  push({ phase: 'faulted', reason: 'older', requestId: 0 });
  push({ phase: 'faulted', reason: 'another', leaseId: 'another' });
  expect(input.readProgress()).toMatchObject({ phase: 'running', rms: 0.5 });
  push({ phase: 'stopping', reason: 'source-unavailable' });
  expect(onEvent).toHaveBeenLastCalledWith({ type: 'fault', reason: 'source-unavailable' });
  // The fault has already begun the closing; stopping and disposing both join it, hence a single
  // call to the bridge.
  await Promise.all([input.stop(), input.dispose()]);
  expect(bridge.stop).toHaveBeenCalledExactlyOnceWith(GRANT);
  expect(input.readProgress()).toMatchObject({ phase: 'closed', reason: 'source-unavailable' });
});

test('one that is no longer wanted gives back what still comes', async () => {
  let grant!: (given: CaptureGrant) => void;
  bridge.open.mockReturnValue(new Promise((resolve) => (grant = resolve)));
  const opening = open();
  // The abort comes while the bridge has not answered, so there is no grant to stop and the
  // request itself is cancelled.
  abort.abort(new Error('another source'));
  await expect(opening).rejects.toThrow('another source');
  await settle();
  expect(bridge.cancelOpen).toHaveBeenCalledExactlyOnceWith(1);
  // The grant arrives after the input was given up, and has to be returned all the same.
  grant(GRANT);
  await settle();
  expect(bridge.stop).toHaveBeenCalledExactlyOnceWith(GRANT);
});

test('a failure is known by its code, wherever it happens', async () => {
  const failure = createCaptureError('source-changed', 'Resolved source changed');
  bridge.open.mockRejectedValueOnce(failure);
  // The thrown message holds the code with its hyphen, not the failure's own wording.
  await expect(open()).rejects.toThrow('source-changed');
  bridge.start.mockRejectedValueOnce(failure);
  await expect(start()).rejects.toThrow('source-changed');
  expect(onEvent).toHaveBeenLastCalledWith({ type: 'fault', reason: 'source-changed' });
  const input = await open();
  const change = { epoch: { ...EPOCH, sampleRate: 44100 }, onEvent } as unknown as PcmInputPreparation;
  // 44100 against the granted 48000: the capture is refused before the bridge is asked to prepare.
  await expect(input.prepare(change)).rejects.toThrow('capture-format-changed');
});
