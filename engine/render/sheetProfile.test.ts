/*
 * Compares the closed formulas for a Gaussian sheet with known values, a numeric mean and limiting
 * inputs.
 */
import { expect, test } from 'vitest';
import { approximateErf, averageSheetProfile } from '#engine';

test('erf keeps to its table', () => {
  for (const [x, erf] of [
    [0, 0],
    [0.5, 0.5204998778],
    [1, 0.8427007929],
    [-2, -0.995322265],
  ] as const) {
    expect(Math.abs(approximateErf(x) - erf)).toBeLessThan(1.5e-7);
  }
});

test('an interval sees the mean of the profile that it covers', () => {
  const fwhmWorld = 0.085;
  const profile = (distance: number) => Math.exp(-4 * Math.LN2 * (distance / fwhmWorld) ** 2);
  for (const signedDistanceWorld of [0, 0.03, -0.09]) {
    for (const intervalWidthWorld of [0.01, 0.085, 0.3]) {
      let sum = 0;
      for (let index = 0; index < 2000; index++) {
        // Midpoint rule: the 2000 offsets run from -0.49975 to 0.49975 of the width, centred on
        // the distance.
        sum += profile(signedDistanceWorld + intervalWidthWorld * ((index + 0.5) / 2000 - 0.5));
      }
      const seen = averageSheetProfile({ signedDistanceWorld, intervalWidthWorld, fwhmWorld });
      expect(Math.abs(seen - sum / 2000)).toBeLessThan(2e-6);
    }
  }
});

test('a point sees the profile itself, and nothing at no distance that exists', () => {
  const at = (signedDistanceWorld: number, intervalWidthWorld = 0) =>
    averageSheetProfile({ signedDistanceWorld, intervalWidthWorld, fwhmWorld: 0.1 });
  // A NaN distance becomes the largest number, where the profile has fallen to 0; a NaN width
  // counts as a point.
  expect([at(0), at(0, 1e-6), at(Number.NaN), at(Number.NaN, 0.1), at(0, Number.NaN)]).toEqual([
    1, 1, 0, 0, 1,
  ]);
  // Half the full width gives exp(-4 ln 2 · 0.25) = exp(-ln 2) = 0.5.
  expect(at(0.05)).toBeCloseTo(0.5, 12);
});
