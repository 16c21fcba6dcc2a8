/*
 * Runs the cosine projection to its end on small families made by hand. One test compares the
 * pressure weights of a single mode with values worked out on paper, the other goes through the
 * families and shell counts that must be refused.
 */
import { expect, test } from 'vitest';
import type { BasisFamily, BoundaryMode } from '#engine';
import { finishWork } from '../gpu/slicedWork';
import { buildCosineProjection } from './cosineProjection';
import { triplePlace } from './sortedPlaces';

const family = (
  u: number,
  v: number,
  w: number,
  shellIndex = 0,
  sourceAmplitudeOverlap = 1,
): BasisFamily => ({
  u,
  v,
  w,
  shellIndex,
  sourceAmplitudeOverlap,
});
const build = (boundaryMode: BoundaryMode, families: readonly BasisFamily[], shellCount = 1) =>
  finishWork(buildCosineProjection({ families, shellCount, boundaryMode }));

test('one mode splits into the sums and differences of its frequencies', () => {
  // Equal indices have one distinct order, so there is one wave of amplitude 0.5 · √8. Its square
  // is 2, and a share of one eighth for each sign pattern gives 0.25.
  const { width, offsets, entries } = build('dirichlet', [family(1, 1, 1, 0, 0.5)]);
  expect(width).toBe(2);
  // Each axis holds the frequencies 0 and 1 once; where an axis has 1, pressure changes its sign.
  for (const [place, pressure] of [
    [triplePlace(0, 0, 0), 0.25],
    [triplePlace(0, 0, 1), -0.25],
    [triplePlace(0, 1, 1), 0.25],
    [triplePlace(1, 1, 1), -0.25],
  ] as const) {
    // One shell pair gives each of the four triples one entry, so entries are numbered like the
    // triples. Part 2 of an entry is the pressure weight.
    expect([offsets[place], offsets[place + 1]]).toEqual([place, place + 1]);
    expect(entries[4 * place + 2]).toBeCloseTo(pressure, 12);
  }
});

test('refuses families that no such cavity has', () => {
  // In the last case both families are 0, 0, 2 once sorted: order doesn't make a new family.
  const cases: [string, () => unknown][] = [
    ['reflection requires even nonuniform Neumann families', () => build('neumann', [family(0, 0, 0)])],
    ['reflection requires even nonuniform Neumann families', () => build('neumann', [family(0, 1, 2)])],
    ['reflection requires positive odd Dirichlet families', () => build('dirichlet', [family(1, 2, 3)])],
    ['reflection requires positive odd Dirichlet families', () => build('dirichlet', [])],
    ['unsupported broadband boundary', () => build('soft' as BoundaryMode, [family(0, 0, 2)])],
    ['cosine projection requires a finite topology', () => build('neumann', [family(0, 0, 2)], 0)],
    [
      'cosine projection requires valid shell mapping and overlap',
      () => build('neumann', [family(0, 0, 2, 1)]),
    ],
    ['duplicate cosine family', () => build('neumann', [family(0, 0, 2), family(2, 0, 0)])],
  ];
  for (const [message, attempt] of cases) expect(attempt).toThrow(new RangeError(message));
});
