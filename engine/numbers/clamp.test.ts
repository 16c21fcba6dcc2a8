/*
 * Pins clamp for values inside, below and above the range and for non-finite ones.
 */
import { expect, test } from 'vitest';
import { clamp } from '#engine';

test.each([
  [0.5, 0.5],
  [-3, 0],
  [7, 1],
  [Number.POSITIVE_INFINITY, 0],
  [Number.NaN, 0],
])('clamp(%d, 0, 1) is %d', (value, expected) => {
  expect(clamp(value, 0, 1)).toBe(expected);
});
