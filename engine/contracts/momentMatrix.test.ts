/*
 * Tests which matrices pass as second moments, mostly around the rounding tolerance, which is
 * relative to the largest diagonal element.
 */
import { expect, test } from 'vitest';
import { symmetricPositiveSemidefinite } from './momentMatrix';

// In the "pivot that comes last" row, eliminating 3 leaves 0.1 − 0.36 / 3 = −0.02; with 0.5 it
// leaves about 0.017.
test.each<[string, boolean, number[]]>([
  ['silence', true, [0, 0, 0, 0]],
  ['nothing on the diagonal', false, [0, 1, 1, 0]],
  ['a difference in the last bit', false, [1, 0.5, 0.5 + Number.EPSILON, 1]],
  ['a product that exceeds its parts', false, [1, 0.5, 0.5, 0]],
  ['full correlation', true, [1, 0.5, 0.5, 0.25]],
  ['a rounding below zero', true, [1, 0, 0, -1e-9]],
  ['more than a rounding below zero', false, [1, 0, 0, -1e-7]],
  ['very little of everything', true, [1e-30, 0, 0, 2e-30]],
  ['a pivot that comes last', false, [0.1, 0, 0.6, 0, 0.2, 0, 0.6, 0, 3]],
  ['the same, with less correlation', true, [0.1, 0, 0.5, 0, 0.2, 0, 0.5, 0, 3]],
  ['an overflow on the way', false, [1e-300, 1e10, 0, 1e10, 1e-300, 1e10, 0, 1e10, 1e-300]],
])('moments: %s → %s', (_case, expected, elements) => {
  const matrix = Float64Array.from(elements);
  expect(symmetricPositiveSemidefinite(matrix, Math.sqrt(elements.length))).toBe(expected);
  // The elimination must not write into the caller's matrix.
  expect([...matrix]).toEqual(elements);
});
