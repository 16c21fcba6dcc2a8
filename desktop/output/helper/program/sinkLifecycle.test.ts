/*
 * Tests the sink's lifecycle and publish-state runtimes together on one real state record, plus
 * the reason counters that the record holds. Each test gets a new sink, sets fields of the record
 * directly, calls a runtime and checks the record, the answer or the mocked callbacks. Both
 * runtimes share the record by reference, so what one writes the other sees.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { PaintContext } from './paintContext';
import { buildReasonCounterSnapshot, incrementReasonCounter } from './reasonCounter';
import { createSinkDeliveryState } from './sinkDeliveryState';
import { createSinkLifecycleRuntime } from './sinkLifecycle';
import { createSinkPublishStateRuntime } from './sinkPublishState';

/**
 * By default a paint that matches the session and publish target used below and carries a usable
 * texture, so each test states only the field that matters to it.
 */
const paint = (renderCount: number, fields: Partial<PaintContext> = {}): PaintContext => ({
  captureTimeNs: '1',
  sinkSessionId: 'stage:1',
  publishTargetId: 1,
  renderCount,
  frameSequence: null,
  renderRequestReason: null,
  textureState: 'ok',
  handleAt: 1,
  ...fields,
});

function createSink() {
  const state = createSinkDeliveryState();
  const calls = {
    setNativeOutputError: vi.fn(),
    debugLog: vi.fn(),
    emitStatusChange: vi.fn(),
    clearNativeOutputWatchdogs: vi.fn(),
  };
  const lifecycle = createSinkLifecycleRuntime({
    nativeSinkState: state,
    nativeOutputSink: 'syphon',
    resetPaintCycle() {},
    clearNativeOutputStagePerfSnapshot() {},
    // Zeroes a counter that the lifecycle is meant to keep. The first test can therefore find its
    // 2 again only if the counters were captured before this callback ran.
    resetSteadyStateTracking() {
      state.suppressedRepaintRequestCount = 0;
    },
    ...calls,
  });
  const publishState = createSinkPublishStateRuntime({
    nativeSinkState: state,
    getCurrentPublishTargetId: () => 1,
  });
  return { state, lifecycle, publishState, ...calls };
}

let sink: ReturnType<typeof createSink>;
beforeEach(() => {
  sink = createSink();
});

test('a new surface begins with a fresh record, and the show keeps its counters when it goes on', () => {
  const { state, lifecycle } = sink;
  const gate = {} as NonNullable<typeof state.profileHandoffGate>;
  // Fills fields of each kind: ones that a reset always clears, counters that are kept on request,
  // and ones that survive either way.
  const dirty = () => {
    Object.assign(state, { sessionId: 'stage:1', phase: 'publishing', paintFps: 30, renderCount: 9 });
    Object.assign(state, { paintCount: 7, suppressedRepaintRequestCount: 2, maxPublishDurationMs: 5 });
    Object.assign(state, { isRecovering: true, surfaceRecoveryCount: 2, profileHandoffGate: gate });
    state.inFlightPublishRenderCounts.add(9);
    incrementReasonCounter(state.repaintReasonCounts, 'window load');
  };
  // These outlive both kinds of reset, because a running recovery and a profile hand-off span
  // surfaces.
  const untouched = { isRecovering: true, surfaceRecoveryCount: 2, profileHandoffGate: gate };

  dirty();
  lifecycle.resetSinkDeliveryState({ preserveAggregateCounters: true });
  // The session, phase, rate, render count and in-flight set are back at their first values, while
  // the counters and the reason map are carried over.
  expect(state).toEqual({
    ...createSinkDeliveryState(),
    ...untouched,
    paintCount: 7,
    suppressedRepaintRequestCount: 2,
    maxPublishDurationMs: 5,
    repaintReasonCounts: new Map([['window load', 1]]),
  });
  // Made dirty again, since the first reset left the counters filled; without the option they too
  // must go.
  dirty();
  lifecycle.resetSinkDeliveryState();
  expect(state).toEqual({ ...createSinkDeliveryState(), ...untouched });
});

test('an output that is given up says why, and watches nothing any more', () => {
  const { state, lifecycle, setNativeOutputError, emitStatusChange, clearNativeOutputWatchdogs } = sink;
  lifecycle.markSinkUnhealthy();
  expect(state).toMatchObject({ phase: 'unhealthy', unhealthy: true, stallReason: null });
  lifecycle.markSinkUnhealthy('Render process exited.');
  // Without a reason of its own, this call must repeat the earlier one rather than fall back to
  // the general text.
  lifecycle.markSinkUnhealthy();
  expect(setNativeOutputError.mock.calls.flat()).toEqual([
    'Native output became unhealthy.',
    'Render process exited.',
    'Render process exited.',
  ]);
  expect(clearNativeOutputWatchdogs).toHaveBeenCalledTimes(3);
  // The calls above have already emitted, so the mock is emptied to look at the next step alone.
  emitStatusChange.mockClear();
  // The phase is unhealthy already, and setting the same phase again emits nothing even when asked
  // to.
  lifecycle.setSinkPhase('unhealthy', { emit: true });
  expect(emitStatusChange).not.toHaveBeenCalled();
});

test('a paint is news when its render is newer than the last program image', () => {
  const { state, publishState } = sink;
  Object.assign(state, { sessionId: 'stage:1', lastProgramCompletedRenderCount: 5 });
  // Gives the pair publishable and already completed; the two are never both true here, but both
  // can be false.
  const judge = (context: PaintContext) => [
    publishState.isPublishablePaintContext(context),
    publishState.isAlreadyCompletedPaintContext(context),
  ];
  expect(judge(paint(6))).toEqual([true, false]);
  expect(judge(paint(5))).toEqual([false, true]);
  expect(judge(paint(6, { textureState: 'missing-handle' }))).toEqual([false, false]);
  // NaN is neither newer nor older than render 5, so the paint counts as neither.
  expect(judge(paint(Number.NaN))).toEqual([false, false]);

  publishState.markRenderCountInFlight(6);
  expect(publishState.canApplyPublishResult(paint(6))).toBe(true);
  // A result for another publish target is refused although its render is in flight.
  expect(publishState.canApplyPublishResult(paint(6, { publishTargetId: 2 }))).toBe(false);
  // After this reset, the result that was accepted a moment ago no longer applies.
  publishState.resetSessionProgramCompletion();
  expect(publishState.canApplyPublishResult(paint(6))).toBe(false);
});

test('missing handles are a stall a quarter of a second after the last image, and never before the first', () => {
  const { state, publishState } = sink;
  state.consecutiveMissingHandleCount = 3;
  // With no completed image there is no moment to measure from, however late the clock is.
  expect(publishState.isHandleMissingPhaseEligible(1e6)).toBe(false);
  state.lastProgramCompletedElapsedMs = 1000;
  // The last image came at 1000 ms, so 1249 is 249 ms later and too early, while 1250 reaches the
  // 250 ms limit exactly.
  expect([1249, 1250].map(publishState.isHandleMissingPhaseEligible)).toEqual([false, true]);
  // Two missing handles in a row are too few, even a full second after the last image.
  state.consecutiveMissingHandleCount = 2;
  expect(publishState.isHandleMissingPhaseEligible(2000)).toBe(false);
});

test('reasons are counted by their text, and shown by how often they came', () => {
  const counter = new Map([['d', 0]]);
  // Trimming makes " b " another "b", and both the blank text and null fall under "unknown". The
  // reason "d" starts at 0 and is left out of the snapshot; the three that came twice are ordered
  // by text.
  for (const reason of ['b', 'c', ' b ', 'a', 'c', 'a', 'c', '  ', null])
    incrementReasonCounter(counter, reason);
  expect(Object.entries(buildReasonCounterSnapshot(counter))).toEqual([
    ['c', 3],
    ['a', 2],
    ['b', 2],
    ['unknown', 2],
  ]);
});
