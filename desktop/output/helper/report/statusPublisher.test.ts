/*
 * Drives the status publisher with a hand-moved clock and counts, for each step, the publications
 * and the looks at the figures.
 */
import { expect, test, vi } from 'vitest';
import { createOutputStatusPublishRuntime } from './statusPublisher';

test('news leaves at once, figures follow now and then, and whoever is idle says nothing', () => {
  let now = 0;
  let phase = 'idle' as 'idle' | 'live';
  let status: Record<string, unknown> = {
    error: null,
    directDisplay: { phase: 'presenting', presentedFrameCount: 1 },
  };
  let paintCount = 0;
  // Refers to the publisher before it is declared, which works because the function runs only once
  // something is emitted.
  const getDiagnostics = vi.fn(() => ({
    runtime: { paintCount },
    transport: publisher.getStatusHeartbeat() as never,
  }));
  const told: Record<string, unknown>[] = [];
  const publisher = createOutputStatusPublishRuntime({
    getControlStatus: () => status,
    getOrchestrationPhase: () => phase,
    getDiagnostics,
    onStatusChange: (next) => told.push(next as never),
    now: () => now,
  });
  /** What a change leads to: publications, and looks at the figures. */
  const emitAfter = (elapsedMs: number, change = () => {}) => {
    change();
    now += elapsedMs;
    told.length = 0;
    getDiagnostics.mockClear();
    publisher.emitStatusChange();
    return [told.length, getDiagnostics.mock.calls.length];
  };

  expect(emitAfter(0)).toEqual([1, 1]);
  expect(told[0]).toMatchObject({ diagnostics: { transport: { statusHeartbeatSequence: 0 } } });
  // The 29 steps of 16 ms make 464 ms, too soon for another look although the paint count grows.
  // The next 40 ms reach 504, and the new figures go out.
  for (let frame = 0; frame < 29; frame++) expect(emitAfter(16, () => paintCount++)).toEqual([0, 0]);
  expect(emitAfter(40)).toEqual([1, 1]);
  // Time has passed but the figures are the same: they are looked at and nothing is sent.
  expect(emitAfter(600)).toEqual([0, 1]);
  expect(emitAfter(1, () => (status = { ...status, error: 'No stage.' }))).toEqual([1, 1]);
  expect(emitAfter(1, () => (phase = 'live'))).toEqual([1, 1]);
  const presented = { directDisplay: { phase: 'presenting', presentedFrameCount: 2 } };
  // A presented frame count that moves isn't news by itself.
  expect(emitAfter(1, () => (status = { ...status, ...presented }))).toEqual([0, 0]);
  // Four publications: the first, the figures at 504 ms, the error and the phase.
  expect(publisher.getStatusHeartbeat().statusHeartbeatSequence).toBe(4);
});
