/*
 * These tests check the standing waves against independent arithmetic: the orderings of a triple,
 * the mean square of a family over the cavity, its derivatives by finite differences, and
 * single-axis values at known places. No test gives a scale, so the coordinates run from −1 to 1.
 */
import { expect, test } from 'vitest';
import {
  evaluateBoundaryAxisBasis,
  evaluatePermutationFamilyMode,
  getPermutationFamily,
  type ModeFieldPoint,
} from '#engine';

test.each([
  [[2, 1, 2], '1,2,2 2,1,2 2,2,1'],
  [[1, 1, 2], '1,1,2 1,2,1 2,1,1'],
  [[3, 1, 2], '1,2,3 1,3,2 2,1,3 3,1,2 2,3,1 3,2,1'],
  [[4, 4, 4], '4,4,4'],
] as const)('the orderings of %j', ([u, v, w], expected) => {
  expect(getPermutationFamily(u, v, w).join(' ')).toBe(expected);
});

test.each(['neumann', 'dirichlet'])('a family has unit mean square between %s walls', (boundaryMode) => {
  // The mean is taken at cell centres, −11/12 to 11/12. Squaring waves of index 5 at most yields
  // components up to index 10, which twelve midpoints still average to zero, so even this coarse
  // grid leaves only rounding error.
  const cells = 12;
  const places = Array.from({ length: cells }, (_, cell) => ((cell + 0.5) / cells) * 2 - 1);
  let energy = 0;
  for (const x of places)
    for (const y of places)
      for (const z of places)
        energy += evaluatePermutationFamilyMode({ u: 3, v: 1, w: 5, x, y, z, boundaryMode }).field ** 2;
  expect(energy / cells ** 3).toBeCloseTo(1, 10);
});

test('gradient and second derivatives are those of the field', () => {
  const step = 1e-4;
  const point: ModeFieldPoint = { u: 1, v: 2, w: 3, x: 0.31, y: -0.22, z: 0.57, boundaryMode: 'dirichlet' };
  const at = (dx: number, dy: number, dz: number) =>
    evaluatePermutationFamilyMode({ ...point, x: point.x + dx, y: point.y + dy, z: point.z + dz });
  // What remains after the field and gradient are taken out, second derivatives included, lands in
  // hessian.
  const { field, gradX, gradY, gradZ, ...hessian } = at(0, 0, 0);
  expect((at(step, 0, 0).field - at(-step, 0, 0).field) / (2 * step)).toBeCloseTo(gradX, 4);
  expect((at(0, step, 0).field - at(0, -step, 0).field) / (2 * step)).toBeCloseTo(gradY, 4);
  expect((at(0, 0, step).field - at(0, 0, -step).field) / (2 * step)).toBeCloseTo(gradZ, 4);
  // Mixed derivatives come from differencing a gradient along another axis.
  expect((at(0, step, 0).gradX - at(0, -step, 0).gradX) / (2 * step)).toBeCloseTo(hessian.hessianXY, 3);
  expect((at(0, 0, step).gradX - at(0, 0, -step).gradX) / (2 * step)).toBeCloseTo(hessian.hessianXZ, 3);
  expect((at(0, 0, step).gradY - at(0, 0, -step).gradY) / (2 * step)).toBeCloseTo(hessian.hessianYZ, 3);
  // The wave equation: the Laplacian is the eigenvalue times the field.
  const laplacian = hessian.hessianXX + hessian.hessianYY + hessian.hessianZZ;
  // 14 is 1² + 2² + 3². Each ordering has the same sum, so the whole family shares one eigenvalue.
  expect(laplacian).toBeCloseTo(-14 * (Math.PI / 2) ** 2 * field, 9);
});

test('a constant axis stays constant, and the centre is a peak or a node', () => {
  const basis = (index: number, coordinate: number, boundaryMode: string) =>
    evaluateBoundaryAxisBasis({ index, coordinate, boundaryMode }).value;
  expect(basis(0, 0.7, 'neumann')).toBe(1);
  expect(basis(2, 0, 'neumann')).toBeCloseTo(-Math.SQRT2, 12);
  expect(basis(1, 0, 'dirichlet')).toBeCloseTo(Math.SQRT2, 12);
  expect(basis(3, 0, 'dirichlet')).toBeCloseTo(-Math.SQRT2, 12);
  // The capital letter makes the name unrecognised, so rigid walls apply, and index 1 then has its
  // node in the centre.
  expect(basis(1, 0, 'Dirichlet')).toBeCloseTo(0, 12);
});
