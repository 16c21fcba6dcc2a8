/*
 * Exercises the diagnostics runtime on a fake clock: first the bounded trace and its queries, then
 * the throttled reading of the stage's figures. createDiagnostics gives a runtime its own sink
 * state and room for three trace entries, and keeps the resolvers of pending reads so that a test
 * decides when the page answers.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createSinkDeliveryState } from '../program/sinkDeliveryState';
import { createNativeDiagnosticsRuntime } from './nativeDiagnostics';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

function createDiagnostics(options = {}) {
  const emitStatusChange = vi.fn();
  const reads: ((metrics: unknown) => void)[] = [];
  const diagnostics = createNativeDiagnosticsRuntime({
    nativeSinkState: createSinkDeliveryState(),
    detailedDiagnosticsEnabled: true,
    // Each request leaves its resolver in reads, so the array's length also tells how often the
    // page was asked.
    readStagePerfMetrics: () => new Promise((resolve) => reads.push(resolve)),
    emitStatusChange,
    debugLog() {},
    osrTraceCapacity: 3,
    ...options,
  });
  const read = (query = {}) =>
    diagnostics.getNativeOutputStageTraceSnapshot(query).trace.map(({ event, step }) => `${event}${step}`);
  return { diagnostics, emitStatusChange, reads, read };
}

test('the trace holds the latest events, and gives the newest of a kind in their order', () => {
  const { diagnostics, read } = createDiagnostics();
  // Pushed are a0, b1, a2, a3 and b4; with room for three, a3 takes the place of a0 and b4 that of
  // b1.
  for (const [step, event] of ['a', 'b', 'a', 'a', 'b'].entries()) {
    diagnostics.pushNativeOutputTrace(event, { step });
  }
  expect(read()).toEqual(['a2', 'a3', 'b4']);
  expect([
    read({ traceLimit: 1 }),
    read({ traceEvent: 'a', traceLimit: 1 }),
    read({ traceLimit: 0 }),
  ]).toEqual([['b4'], ['a3'], []]);
  for (const traceLimit of [-1, 1.5, null]) expect(() => read({ traceLimit })).toThrow(RangeError);
  for (const traceEvent of ['', 'a'.repeat(201)]) expect(() => read({ traceEvent })).toThrow(TypeError);

  const silent = createDiagnostics({ detailedDiagnosticsEnabled: false });
  silent.diagnostics.pushNativeOutputTrace('a');
  silent.diagnostics.refreshNativeOutputStagePerfSnapshot();
  expect([silent.read(), silent.reads]).toEqual([[], []]);
});

test("the stage's figures are read twice a second at most, and an earlier stage's never count", async () => {
  const { diagnostics, emitStatusChange, reads } = createDiagnostics();
  const refresh = diagnostics.refreshNativeOutputStagePerfSnapshot;
  const answer = async (metrics: unknown) => {
    reads.at(-1)!(metrics);
    // Advancing by zero lets the awaits inside the runtime finish without using up any of the 500
    // ms.
    await vi.advanceTimersByTimeAsync(0);
  };
  refresh();
  refresh();
  await answer({ fps: 30 });
  refresh();
  expect(reads).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(500);
  refresh();
  await answer({ fps: 30 });
  expect(emitStatusChange).toHaveBeenCalledOnce();

  await vi.advanceTimersByTimeAsync(500);
  refresh();
  // Clearing outdates the third read and lifts the wait: 60 is dropped, and the next refresh asks
  // a fourth time at once.
  diagnostics.clearNativeOutputStagePerfSnapshot();
  await answer({ fps: 60 });
  expect(diagnostics.getNativeOutputStagePerfMetrics()).toBeNull();
  refresh();
  expect(reads).toHaveLength(4);
});
