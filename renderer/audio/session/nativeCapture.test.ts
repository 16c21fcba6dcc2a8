/*
 * Takes a native capture through loss, return, overload and cancellation on fake timers. The
 * capture is wired to a real source tracker, to a small analysis that opens its input through the
 * snapshot, and to a provider made of mocks. Tests report a failure through the snapshot's
 * onFailure, move the clock, and compare phase, waiting and request in one triple. The snapshot,
 * the provider and the isThere switch are shared by all tests and set anew before each.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createPcmInputFormat, type NativeLiveInputSelection, type PreparedPcmInput } from '#engine';
import type { PcmAnalysisConsumer, PcmSourceSnapshot } from '../pcmAnalysisConsumer';
import { createNativeCapture, type NativeCapture, type NativeInputProvider } from './nativeCapture';
import { createSourceTracker } from './sourceTracker';

const PLAYER: NativeLiveInputSelection = { type: 'application', applicationToken: 'p', label: 'Player' };

let source: ReturnType<typeof createSourceTracker>;
let native: NativeCapture;
let provider: { [Name in keyof Required<NativeInputProvider>]: ReturnType<typeof vi.fn> };
/** What the analysis was given last; as long as it has it. */
let snapshot: PcmSourceSnapshot | null;
let isThere: boolean;

const input = {
  format: createPcmInputFormat({ sampleRate: 48000, channelCount: 2 }),
  start: async () => {},
  dispose: async () => {},
  readProgress: () => ({ livenessTimeMs: 0, rms: 0.25 }),
} as unknown as PreparedPcmInput;

beforeEach(() => {
  vi.useFakeTimers();
  snapshot = null;
  isThere = false;
  let opened: PreparedPcmInput | null = null;
  // Once the tracker voids the analysis the snapshot is dropped, so a later fail would throw
  // instead of reaching an outdated capture.
  source = createSourceTracker({ onAnalysisVoid: () => (snapshot = null) });
  const consumer = {
    begin() {
      void opened?.start({ type: 'next-callback' });
      return true;
    },
  } as unknown as PcmAnalysisConsumer;
  native = createNativeCapture({
    source,
    // Refers to the variable that this very call assigns, which works as long as it isn't called
    // during creation.
    clearLiveInput: () => native.clear(),
    pausePlayback: () => {},
    analysis: {
      readConsumer: () => consumer,
      // Opens the input through the snapshot, as the capture expects of its analysis. A rejected
      // opening is passed to onFailure and resolves to false instead of throwing.
      async prepare() {
        const given = native.readSource(source.read)!;
        snapshot = given;
        opened = null;
        try {
          opened = await given.openInput({ signal: new AbortController().signal });
        } catch (error) {
          given.onFailure!((error as Error).message);
        }
        return opened !== null;
      },
    },
  });
  // isAvailable reads isThere at each call, so a test can let the program come and go between two
  // looks.
  provider = {
    openInput: vi.fn(async () => input),
    cancel: vi.fn(async () => {}),
    isAvailable: vi.fn(async () => isThere),
  };
  native.setProvider(provider as unknown as NativeInputProvider, () => {});
});
afterEach(() => {
  // Ends any wait that is still open while its timers are the fake ones.
  native.clear();
  vi.useRealTimers();
});

const fail = (reason: string) => snapshot!.onFailure!(reason);
/**
 * The order is phase, waiting, request: ['active', true, false] is a lost source that is being
 * waited for.
 */
const describeNow = () => [source.read().phase, native.isWaiting(), native.hasRequest()];

test('a program that quits is waited for, and heard again once it was seen twice', async () => {
  expect(await native.start(PLAYER)).toBe(true);
  expect(describeNow()).toEqual(['active', false, true]);
  expect([native.readFormat()?.sampleRate, native.readLevel()]).toEqual([48000, { rms: 0.25 }]);
  fail('source-unavailable');
  expect(describeNow()).toEqual(['active', true, false]);
  await vi.advanceTimersByTimeAsync(5000);
  expect(provider.cancel).toHaveBeenCalledExactlyOnceWith(1);
  // Seen, gone, seen: the gap starts the count again, so the third look is a first sighting and
  // nothing is opened. One more second makes two in a row, and the input is opened again.
  for (const seen of [true, false, true]) {
    isThere = seen;
    await vi.advanceTimersByTimeAsync(1000);
  }
  expect(provider.openInput).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(1000);
  expect(provider.openInput).toHaveBeenCalledTimes(2);
  expect(describeNow()).toEqual(['active', false, true]);
});

test('a source that comes and goes too often ends as an error', async () => {
  isThere = true;
  await native.start(PLAYER);
  for (let reconnects = 0; reconnects < 3; reconnects++) {
    fail('source-changed');
    expect(describeNow()).toEqual(['active', true, false]);
    // Two looks, a second apart, are enough to open the source again.
    await vi.advanceTimersByTimeAsync(2000);
  }
  fail('source-changed');
  expect(describeNow()).toEqual(['error', false, false]);
  expect(source.read().terminalReason).toBe('source-changed');
  await vi.advanceTimersByTimeAsync(10_000);
  // One opening for the start and three for the reconnects; the fourth failure ends it, and ten
  // more seconds bring no other.
  expect(provider.openInput).toHaveBeenCalledTimes(4);
});

test('a machine that is overloaded at the start gets a rest, and then another chance', async () => {
  isThere = true;
  // This input opens but its start never settles, so the failure below arrives while the capture
  // is still starting.
  provider.openInput.mockResolvedValueOnce({ ...input, start: () => new Promise(() => {}) });
  const started = native.start(PLAYER);
  await vi.advanceTimersByTimeAsync(0);
  fail('loan-deadline');
  // The start resolves to true although nothing is heard yet, because the source is now waited
  // for.
  expect([await started, ...describeNow()]).toEqual([true, 'active', true, false]);
  await vi.advanceTimersByTimeAsync(2000);
  expect(describeNow()).toEqual(['active', false, true]);
});

test('a machine that is short of time never loses a source for good', async () => {
  isThere = true;
  await native.start(PLAYER);
  // Ten rounds are well past the three reconnects after which 'source-changed' gives up.
  for (let breaks = 0; breaks < 10; breaks++) {
    fail('loan-deadline');
    expect(describeNow()).toEqual(['active', true, false]);
    // It may not even manage to open the source again.
    provider.openInput.mockRejectedValueOnce(new Error('utility-request-timeout'));
    // Leaves time for two attempts: the first uses up the rejection, the second gets the input.
    await vi.advanceTimersByTimeAsync(10_000);
    expect(describeNow()).toEqual(['active', false, true]);
  }
  // Still waited for, so the ten breaks before didn't count towards the limit of this reason.
  fail('source-changed');
  expect(describeNow()).toEqual(['active', true, false]);
});

test('nothing is waited for after another failure, an end, or without a provider', async () => {
  await native.start(PLAYER);
  fail('utility-exited');
  expect(describeNow()).toEqual(['error', false, false]);

  await native.start(PLAYER);
  fail('source-unavailable');
  native.clear();
  isThere = true;
  await vi.advanceTimersByTimeAsync(5000);
  // One opening for each of the two starts: after clear, the program's return opens nothing.
  expect(provider.openInput).toHaveBeenCalledTimes(2);

  await native.start(PLAYER);
  fail('source-unavailable');
  // Taking the provider away during a wait ends it as an error, since nobody is left to ask
  // whether the program is back.
  native.setProvider(null, () => {});
  expect(describeNow()).toEqual(['error', false, false]);
  await expect(native.start(PLAYER)).rejects.toMatchObject({ code: 'unsupported' });
});

test('a start goes on when the analysis takes new settings meanwhile', async () => {
  let open!: (opened: PreparedPcmInput) => void;
  // The promise runs its callback at once, so open is set before the capture asks for the input.
  provider.openInput.mockReturnValueOnce(new Promise((resolve) => (open = resolve)));
  const started = native.start(PLAYER);
  await vi.advanceTimersByTimeAsync(0);
  // Comes while the opening is still pending; one input then has to satisfy both calls, and both
  // resolve to true.
  const restarted = native.restart();
  open(input);
  expect([await started, await restarted, ...describeNow()]).toEqual([true, true, 'active', false, true]);
  const again = native.restart();
  // Read before the first await, to see the phase that the restart sets at once.
  expect([source.read().phase, native.isRestarting()]).toEqual(['starting', true]);
  expect([await again, native.isRestarting()]).toEqual([true, false]);
});

test('what is opened too late is given back', async () => {
  let open!: (opened: PreparedPcmInput) => void;
  const dispose = vi.fn(async () => {});
  provider.openInput.mockReturnValueOnce(new Promise((resolve) => (open = resolve)));
  const started = native.start(PLAYER);
  await vi.advanceTimersByTimeAsync(0);
  // Clears while the opening is under way, so the input that arrives afterwards has no capture to
  // go to.
  native.clear();
  open({ ...input, dispose });
  expect(await started).toBe(false);
  // The late input is disposed of once, and the provider is told once to cancel request 1.
  expect([dispose.mock.calls.length, provider.cancel.mock.calls]).toEqual([1, [[1]]]);
});
