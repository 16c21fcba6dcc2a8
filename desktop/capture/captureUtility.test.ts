/*
 * Drives the capture utility through its messages, with an event emitter as the parent and a
 * scripted native capture as the source of sound. ask sends a numbered request and waits for the
 * reply with that number, while startCapture goes through open, prepare and start and collects the
 * loans that reach the far end of the port. The tests then follow the frame counts, provoke
 * failures and break the order of requests. Native state, sent messages and the request counter
 * are shared between helpers and made anew before each test.
 */
import { EventEmitter } from 'node:events';
import type * as nativeModule from '@tessel/audio-capture';
import type { NativeCapture } from '@tessel/audio-capture';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { PcmLoanMessage } from '#engine';
import type { CaptureProgress } from '#shared';
import type { ParentConnection, Port } from '#shell';
import { createPortPair } from '../../shell/chromium/ports/port';
import { bindAudioCaptureUtility } from './utility/captureUtility';

const LEASE = { version: 1, leaseId: 'lease' } as const;
const EPOCH = {
  protocolVersion: 3,
  sourceGeneration: 1,
  workerGeneration: 1,
  timelineRevision: 0,
  processingRevision: 0,
  sampleRate: 48000,
  channelCount: 2,
};

/** A native capture that has as much sound as it is given. */
function createQuietCapture() {
  // Both counters rise together in read, so nothing ever counts as captured but unread.
  let [captured, read] = [0n, 0n];
  // Tests steer the source here: `waiting` is the number of frames still to be read, and `tell`
  // becomes the callback handed to start.
  const state = { phase: 'running', reason: 'none', waiting: 0, closed: 0, ageNs: 0, tell: () => {} };
  const capture: NativeCapture = {
    open: async () => ({ sampleRate: 48000, channels: 2, maxCallbackFrames: 4096 }),
    progress: () => ({
      phase: state.phase,
      reason: state.reason,
      capturedFrames: captured,
      readFrames: read,
      initialDiscontinuity: false,
    }),
    async start(onFrames) {
      if (onFrames) state.tell = onFrames;
    },
    read(left, right) {
      // Gives no more than the buffer holds and leaves the rest for the next read.
      const frameCount = Math.min(state.waiting, left.length);
      const startSample = read;
      for (let at = 0; at < frameCount; at++) {
        left[at] = 0.5;
        right[at] = -0.5;
      }
      state.waiting -= frameCount;
      captured += BigInt(frameCount);
      read += BigInt(frameCount);
      return { frameCount, startSample, hostTimeNs: 1n, ageNs: state.ageNs };
    },
    async close() {
      state.closed += 1;
    },
  };
  return { state, capture };
}

let native: ReturnType<typeof createQuietCapture>;
let parent: EventEmitter;
let sent: Record<string, unknown>[];
let requestId: number;

/** Time stands still, so that a crowded machine is never too late. */
const setTime = (nowMs: number) => vi.spyOn(performance, 'now').mockReturnValue(nowMs);
/**
 * Polls until the value is truthy. The long limit only matters when a test is about to fail.
 */
const until = <Found>(find: () => Found | Promise<Found>) => vi.waitUntil(find, { timeout: 30_000 });

afterEach(() => void vi.restoreAllMocks());
beforeEach(() => {
  // Needed before binding, so deadlines are measured from 0 and pass only when a test moves the
  // clock.
  setTime(0);
  native = createQuietCapture();
  parent = new EventEmitter();
  sent = [];
  requestId = 0;
  bindAudioCaptureUtility({
    parent: Object.assign(parent, {
      postMessage: (data: unknown) => sent.push(data as never),
    }) as unknown as ParentConnection,
    native: {
      getNativeCaptureAvailability: () => ({ available: true }),
      discoverNativeAudioProcesses: () => [],
      createNativeCapture: () => native.capture,
    } as typeof nativeModule,
  });
});

async function ask(type: string, fields: object = {}, ports: readonly Port[] = []) {
  const id = ++requestId;
  parent.emit('message', { data: { ...LEASE, type, requestId: id, ...fields }, ports });
  const reply = await until(() =>
    sent.find((message) => message.type === 'response' && message.requestId === id),
  );
  // Gives the value on success and the bare error code on failure, so tests can compare both
  // directly.
  return (reply.ok ? reply.value : (reply.error as { code: string }).code) as CaptureProgress | string;
}
const readReason = () =>
  until(() => {
    const events = sent.filter(({ type }) => type === 'event').map(({ event }) => event as CaptureProgress);
    return events.find(({ phase }) => phase === 'faulted')?.reason;
  });

async function startCapture() {
  const [own, far] = createPortPair();
  const loans: PcmLoanMessage[] = [];
  // Returns a loan as a well-behaved receiver would; `change` overrides single fields to make a
  // bad return.
  const giveBack = ({ slot, sequence }: PcmLoanMessage, change: object = {}) =>
    far.postMessage({
      type: 'recycle',
      slot,
      sequence,
      accepted: { accepted: true },
      capture: LEASE,
      ...change,
    });
  far.on('message', ({ data }) => loans.push(data as PcmLoanMessage));
  far.start();
  await ask('open', { selection: {} });
  await ask('prepare', { epoch: EPOCH }, [own]);
  // Set before start, so the first reads find it: 4196 frames make 8 loans of 512, which is 4096,
  // with 100 left over.
  native.state.waiting = 4196;
  const started = await ask('start');
  return { far, loans, giveBack, started };
}

test('sound leaves in whole loans, and each that comes back is counted', async () => {
  const { loans, giveBack, started } = await startCapture();
  expect(started).toMatchObject({ phase: 'running', rms: 0.5, capturedFrames: 4196n, pendingFrames: 100 });
  await until(() => loans.length === 8);
  // Slots are given out from 47 downwards while samples count up: the first loan is slot 47 at
  // sample 0, the eighth is slot 40 at 3584.
  expect(loans.map(({ slot, startSample }) => [slot, startSample])).toEqual(
    Array.from({ length: 8 }, (_, at) => [47 - at, 512 * at]),
  );
  expect(loans[0]).toMatchObject({ capture: { ...LEASE, hostTimeNs: 1n }, frameCount: 512 });
  // Looks at the last of 512 frames, which shows that both channel buffers are filled to the end.
  expect(loans[0]!.buffers.map((buffer) => new Float32Array(buffer)[511])).toEqual([0.5, -0.5]);
  for (const loan of loans) giveBack(loan);
  await until(async () => ((await ask('progress')) as CaptureProgress).acceptedFrames === 4096);
  // What has just been captured doesn't wait for the next look.
  native.state.waiting = 512;
  native.state.tell();
  // Checked without waiting: the callback must have read the sound before it returned.
  expect(native.state.waiting).toBe(0);
  const stopped = await ask('stop');
  // The 100 frames left over and the 512 new ones make 612. One more whole loan takes 512, and the
  // remaining 100 are cancelled.
  expect(stopped).toMatchObject({
    phase: 'stopped',
    rms: null,
    cancelledFrames: 100n,
    nativeQueuedFrames: 0n,
  });
  // After the end, progress still gives the final figures, start is refused, and the native side
  // was closed just once.
  expect([await ask('progress'), await ask('start'), native.state.closed]).toEqual([stopped, 'cancelled', 1]);
});

// Each row pairs the reason expected with the disturbance that should cause it, applied to a
// running capture.
test.each<[string, (capture: Awaited<ReturnType<typeof startCapture>>) => unknown]>([
  ['pcm-port-closed', ({ far }) => far.close()],
  ['invalid-credit', ({ loans, giveBack }) => giveBack(loans[0]!, { sequence: 7 })],
  ['worker-rejected', ({ loans, giveBack }) => giveBack(loans[0]!, { accepted: { accepted: false } })],
  [
    'invalid-capture-credit',
    ({ loans, giveBack }) => giveBack(loans[0]!, { capture: { ...LEASE, leaseId: 'other' } }),
  ],
  ['sound-server-lost', () => Object.assign(native.state, { phase: 'stopped', reason: 'sound-server-lost' })],
  ['loan-deadline', () => setTime(600)],
  ['native-read-failed', () => (native.capture.read = () => null as never)],
])('"%s" ends the capture, closes what is native, and is told', async (reason, disturb) => {
  const capture = await startCapture();
  // The rows about returned loans need one to give back, so all eight must be out first.
  await until(() => capture.loans.length === 8);
  disturb(capture);
  expect(await readReason()).toBe(reason);
  expect(native.state.closed).toBe(1);
});

test('a request is taken once, in rising order, and only in its place', async () => {
  expect(await ask('start')).toBe('stale-lease');
  expect(await ask('discover')).toEqual({ available: true, processes: [] });
  // Makes the next ask use number 2 again. The sent messages are emptied too, or ask would find
  // the earlier reply with that number.
  requestId -= 1;
  sent = [];
  expect(await ask('discover')).toBe('invalid-request');
  expect(await ask('open')).toEqual({ sampleRate: 48000, channelCount: 2 });
  expect(await ask('open')).toBe('invalid-state');
  const [port, far] = createPortPair();
  const closed = vi.fn();
  far.on('close', closed);
  far.start();
  // A port sent with the wrong request is refused and also closed, which the far end hears.
  expect(await ask('start', {}, [port])).toBe('invalid-port');
  await until(() => closed.mock.calls.length === 1);
  expect(await ask('prepare', { epoch: EPOCH })).toBe('invalid-port');
  expect(await ask('stop', { leaseId: 'other' })).toBe('stale-lease');
});
