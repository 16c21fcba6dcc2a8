import { describe, expect, test } from 'vitest';
import { createRuntimeDiagnostics } from '../diagnostics/runtimeDiagnostics';
import { sampleDisplayCadence } from './displayCadence';
import { recordFrameCompletion } from './frameTiming';

const playing = { isPlaying: true, playbackSessionId: 3 };

describe('finished frames', () => {
  test('the first one starts the measurement, the second gives a frame time; repeats are ignored', () => {
    const diagnostics = createRuntimeDiagnostics();
    const complete = (completedAtMs: number, startedAtMs?: number) =>
      recordFrameCompletion(diagnostics, { completedAtMs, startedAtMs, time: 1, status: playing });
    complete(100, 90);
    expect(diagnostics).toMatchObject({ lastFrameCostMs: 10, lastFrameTimeMs: 0, activeFrameCount: 0 });
    // Started while the one before was still being drawn: only its own share counts as cost.
    complete(120, 95);
    expect(diagnostics).toMatchObject({
      lastFrameCostMs: 20,
      lastFrameTimeMs: 20,
      smoothedFrameTimeMs: 20,
      averageFrameTimeMs: 20,
      activeFrameCount: 1,
    });
    for (const stale of [120, 80, Number.NaN]) complete(stale);
    complete(160);
    expect(diagnostics).toMatchObject({
      lastFrameCostMs: 0,
      smoothedFrameTimeMs: 25,
      averageFrameTimeMs: 30,
      worstFrameTimeMs: 40,
    });
  });

  test('dropped and long frames are counted by their length', () => {
    const diagnostics = createRuntimeDiagnostics();
    let nowMs = 0;
    for (const frameTimeMs of [0, 33.3, 34, 16.7]) {
      nowMs += frameTimeMs;
      recordFrameCompletion(diagnostics, { completedAtMs: nowMs, time: 7, status: playing });
    }
    expect(diagnostics.frameDrops).toMatchObject({
      framesOver25Ms: 2,
      framesOver33_3Ms: 1,
      framesOver50Ms: 0,
    });
    expect(diagnostics.longFrameCount).toBe(1);
    expect(diagnostics.lastLongFrame).toMatchObject({ atElapsedTimeSeconds: 7, playbackSessionId: 3 });
    for (let i = 0; i < 9; i++) {
      nowMs += 100 + i;
      recordFrameCompletion(diagnostics, { completedAtMs: nowMs, time: 7, status: null });
    }
    expect(diagnostics.frameDrops.recentLongFramesMs.map(Math.round)).toEqual([
      101, 102, 103, 104, 105, 106, 107, 108,
    ]);
  });
});

describe('the display period', () => {
  const run = (intervalsMs: readonly number[]) => {
    const diagnostics = createRuntimeDiagnostics();
    let tickAtMs = 0;
    for (const intervalMs of [0, ...intervalsMs]) {
      tickAtMs += intervalMs;
      sampleDisplayCadence(diagnostics, { tickAtMs, freeRunning: true });
    }
    return diagnostics.displayCadence;
  };
  const times = (count: number, intervalMs: number) => Array<number>(count).fill(intervalMs);

  test.each([
    ['too few samples', times(15, 16.7), null],
    ['mostly 60 Hz', [...times(5, 8.3), ...times(15, 16.7)], 16.7],
    ['enough 120 Hz', [...times(6, 8.3), ...times(14, 16.7)], 8.3],
    ['implausible intervals only', [...times(20, 50), ...times(20, 2)], null],
    ['an old rhythm is forgotten', [...times(64, 8.3), ...times(64, 16.7)], 16.7],
  ])('%s', (_name, intervalsMs, periodMs) => {
    if (periodMs === null) expect(run(intervalsMs).periodMs).toBeNull();
    else expect(run(intervalsMs).periodMs).toBeCloseTo(periodMs);
  });

  test('callbacks that a busy GPU may have delayed do not count', () => {
    const diagnostics = createRuntimeDiagnostics();
    const tick = (tickAtMs: number, freeRunning = true) =>
      sampleDisplayCadence(diagnostics, { tickAtMs, freeRunning });
    tick(0);
    diagnostics.lastFrameStartedAtMs = 1;
    tick(16);
    diagnostics.lastCompletedFrameAtMs = 30;
    tick(32);
    tick(48, false);
    tick(64);
    expect(diagnostics.displayCadence.sampleCount).toBe(0);
    tick(80);
    expect(diagnostics.displayCadence.sampleCount).toBe(1);
  });
});
