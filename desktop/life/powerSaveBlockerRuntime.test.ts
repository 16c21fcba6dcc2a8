import { expect, test, vi } from 'vitest';
import { createPowerSaveBlockerRuntime, HOLD_AGAIN_AFTER_MS } from './powerSaveBlockerRuntime';

/** Counts how many blockers keep the screens awake; the first id is 0. */
function fakeBlocker() {
  const started = new Set<number>();
  let nextId = 0;
  return {
    started,
    start() {
      started.add(nextId);
      return nextId++;
    },
    stop: (id: number) => started.delete(id),
    isStarted: (id: number) => started.has(id),
  };
}

test.each([
  [
    ['idle', 'transitioning-live', 'live'],
    [0, 0, 1],
  ],
  [
    ['live', 'transitioning-live', 'transitioning-live', 'live', 'live'],
    [1, 1, 1, 1, 1],
  ],
  [
    ['live', 'recovering', 'transitioning-live', 'live'],
    [1, 0, 0, 1],
  ],
  [
    ['live', null, 'transitioning-live'],
    [1, 0, 0],
  ],
])('through %j the screens are kept awake by %j blockers', (phases, expected) => {
  const powerSaveBlocker = fakeBlocker();
  const runtime = createPowerSaveBlockerRuntime({ powerSaveBlocker });
  const counts = phases.map((phase) => {
    runtime.syncOutputPhase(phase);
    expect(runtime.isStarted()).toBe(powerSaveBlocker.started.size > 0);
    return powerSaveBlocker.started.size;
  });
  expect(counts).toEqual(expected);
  runtime.dispose();
  expect(powerSaveBlocker.started.size).toBe(0);
});

test('a blocker that the system has ended is started again, but not with every status', () => {
  vi.useFakeTimers();
  const powerSaveBlocker = fakeBlocker();
  const runtime = createPowerSaveBlockerRuntime({ powerSaveBlocker });
  runtime.syncOutputPhase('live');
  powerSaveBlocker.started.clear();
  runtime.syncOutputPhase('live');
  expect(powerSaveBlocker.started.size).toBe(0);
  vi.setSystemTime(0);
  vi.advanceTimersByTime(HOLD_AGAIN_AFTER_MS);
  runtime.syncOutputPhase('live');
  expect(powerSaveBlocker.started.size).toBe(1);
  vi.useRealTimers();
});
