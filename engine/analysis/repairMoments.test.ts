/*
 * Tries the repair on two-by-two matrices, one for each way it can end: untouched, slightly
 * shrunk, stripped to its diagonal, or cleared.
 */
import { expect, test } from 'vitest';
import { symmetricPositiveSemidefinite } from '../contracts/momentMatrix';
import { repairMoments } from './repairMoments';

const repair = (...elements: number[]) => {
  const matrix = Float64Array.from(elements);
  repairMoments(matrix, Math.sqrt(elements.length));
  return [...matrix];
};

test('leaves possible moments alone and makes others possible with as little change as it takes', () => {
  expect(repair(2, 1.9, 1.9, 2)).toEqual([2, 1.9, 1.9, 2]);
  const slight = 1 + 3e-6;
  // The excess of 3e-6 outlasts reductions by 1e-7 and 1e-6; the next one, 1e-5, brings the
  // off-diagonal below 1.
  expect(repair(1, slight, slight, 1)).toEqual([1, slight * (1 - 1e-5), slight * (1 - 1e-5), 1]);
  // The negative diagonal becomes 0, and beside a zero diagonal only zero off-diagonals are
  // possible, which the last step gives.
  expect(repair(1, 0.5, 0.5, -0.1)).toEqual([1, 0, 0, 0]);
  expect(repair(1e-281, 1e-280, 1e-280, 1e-281)).toEqual([0, 0, 0, 0]);
  expect(symmetricPositiveSemidefinite(Float64Array.of(1, slight, slight, 1), 2)).toBe(false);
});
