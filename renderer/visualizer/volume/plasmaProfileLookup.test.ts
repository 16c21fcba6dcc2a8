/*
 * Checks the lookup table by decoding its half floats at chosen distances and interval widths,
 * against closed-form values of Gaussian layers, and then its sizing, sharing and range check.
 */
import { DataUtils } from 'three';
import { expect, test } from 'vitest';
import { createPlasmaProfileLookup } from './plasmaProfileLookup';

test('the table holds the averaged profile of every layer', () => {
  const lookup = createPlasmaProfileLookup({ maximumIntervalWidthWorld: 3 });
  // Half the interval, 1.5, plus the widest layer's support of about 0.241.
  expect(lookup.maximumSignedDistanceWorld).toBeCloseTo(1.7410026, 6);
  const { width, height } = lookup.texture;
  expect([width, height]).toEqual([1024, 512]);
  const read = (row: number, distance: number) => {
    // Inverts the square spacing of the columns.
    const column = Math.round((width - 1) * Math.sqrt(distance / lookup.maximumSignedDistanceWorld));
    const texel = 4 * (row * width + column);
    return Array.from(lookup.data.subarray(texel, texel + 4), (bits) => DataUtils.fromHalfFloat(bits));
  };
  expect(read(0, 0)).toEqual([1, 1, 1, 1]);
  // Half the third layer's full width at half maximum, where its profile has dropped to one half.
  expect(read(0, 0.0442 / 2)[2]).toBeCloseTo(0.5, 1);
  expect(read(0, 0.25)).toEqual([0, 0, 0, 0]);
  // Across the whole widest interval, a layer is as bright as its share of it.
  const [, , core, sheath] = read(height - 1, 0);
  expect(core! / sheath!).toBeCloseTo(0.52 / 1.1, 3);
  // A Gaussian's area, about 0.0995, spread over an interval of 3.
  expect(sheath).toBeCloseTo((0.0935 * Math.sqrt(Math.PI / Math.LN2)) / 2 / 3, 4);
});

test('tables of the same range share their numbers, and a small range needs a small table', () => {
  const first = createPlasmaProfileLookup({ maximumIntervalWidthWorld: 0.375 });
  expect(createPlasmaProfileLookup({ maximumIntervalWidthWorld: 0.375 }).data).toBe(first.data);
  // Height: 1 + ceil(511 × √(0.375 / 3)) = 182.
  expect([first.texture.width, first.texture.height]).toEqual([509, 182]);
  expect(() => createPlasmaProfileLookup({ maximumIntervalWidthWorld: 0 })).toThrow(
    new RangeError('maximumIntervalWidthWorld must be positive'),
  );
});
