/*
 * Checks the path from acoustic time to the observer's blending. Seconds become step indexes, the
 * clock turns the change between two indexes into a reset or a step count, and each step gets its
 * share of the field's change. The exposure functions then weigh how far one step moves the
 * observer.
 */
import { expect, test } from 'vitest';
import {
  advanceObserverClock,
  clampGeometryExposureSeconds,
  createObserverClockState,
  exposureBlendWeight,
  fieldMixForStep,
  observerStepIndex,
} from '#engine';

test.each([
  [1 / 60, 1],
  [0.05, 3],
  [1, 60],
  [0.0166666, 0],
  [-5, 0],
  [Number.NaN, 0],
])('%f s of sound reach step %i', (seconds, step) => {
  expect(observerStepIndex(seconds)).toBe(step);
});

test('every step of a playing source counts once, and jumps start afresh', () => {
  const state = createObserverClockState();
  const advance = (observationTimeSeconds: number, advancing?: boolean, resetToken = 'a') => {
    const { reset, stepCount } = advanceObserverClock(state, {
      resetToken,
      observationTimeSeconds,
      advancing,
    });
    return reset ? 'reset' : stepCount;
  };
  // Run in order on one shared state. Two seconds is step 120, so 2.5 s gives 150 - 120 = 30
  // steps. A jump of 60 steps is still evolved, while 61 resets. The paused jump to 14.5 s lands
  // on step 870 without steps or a reset, so 14.6 s counts only 6; going back resets even while
  // paused.
  const road: [number, boolean | undefined, string | number][] = [
    [2, undefined, 'reset'],
    [2.5, undefined, 30],
    [2.5, undefined, 0],
    [3.5, undefined, 60],
    [3.5 + 61 / 60, undefined, 'reset'],
    [14.5, false, 0],
    [14.6, true, 6],
    [14.5, false, 'reset'],
  ];
  for (const [seconds, advancing, expected] of road)
    expect(advance(seconds, advancing), `${seconds} s`).toBe(expected);
  // The time is unchanged, so the new token alone causes the reset.
  expect(advance(14.5, true, 'b')).toBe('reset');
  expect(state).toEqual({ resetToken: 'b', stepIndex: 870 });
});

// Index 5 of 3 is held to the last step, a count of 0 is taken as 1, and a negative index becomes
// 0.
test.each([
  [0, 3, 0, 1 / 3],
  [2, 3, 2 / 3, 1],
  [5, 3, 2 / 3, 1],
  [0, 0, 0, 1],
  [-1, 4, 0, 0.25],
])('step %i of %i sees the field between %f and %f', (index, count, previousFieldMix, currentFieldMix) => {
  expect(fieldMixForStep(index, count)).toEqual({ previousFieldMix, currentFieldMix });
});

test('exposure sets how fast the observer follows', () => {
  expect(exposureBlendWeight(1 / 60, 0.4)).toBeCloseTo(0.0408105, 7);
  expect(exposureBlendWeight(1 / 60, 0.05)).toBeCloseTo(0.2834687, 7);
  // Zero time, a negative exposure and an infinite step all leave the observer where it is.
  expect([exposureBlendWeight(0, 1), exposureBlendWeight(1, -1), exposureBlendWeight(Infinity, 1)]).toEqual([
    0, 0, 0,
  ]);
  expect([0.01, 0.4, 3].map(clampGeometryExposureSeconds)).toEqual([0.05, 0.4, 2]);
  expect(() => clampGeometryExposureSeconds(Number.NaN)).toThrow(
    'geometryExposureSeconds must be a finite number',
  );
});
