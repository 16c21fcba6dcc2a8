/*
 * These tests fix which modes are found for a pitch and in what order, which requests yield
 * nothing, and how walls and scale are read from the options. Modes are compared as joined index
 * triples, so both selection and order count.
 */
import { expect, test } from 'vitest';
import {
  CAVITY_ACOUSTIC_DEFAULTS,
  getCavityModeFrequency,
  normalizeCavityOptions,
  resolveNearestCavityModes,
  type SideLengthOrOptions,
} from '#engine';

const scale = CAVITY_ACOUSTIC_DEFAULTS;
const dirichlet = { acousticScale: { sideLengthMeters: 6.25 }, boundaryMode: 'dirichlet' };

// At 6.25 m and 1480 m/s, 440 Hz corresponds to a magnitude of about 3.716. With pressure-release
// walls the first shell, 3.216 to 4.216, holds four modes; the fifth, 1,1,4 at √18 ≈ 4.243, needs
// the wider one.
test.each<[string, number, SideLengthOrOptions, number, string]>([
  ['rigid walls', 440, scale, 5, '1,2,3 0,2,3 2,2,2 0,0,4 1,1,3'],
  ['pressure-release walls, found in the second shell', 440, dirichlet, 5, '1,2,3 2,2,2 1,1,3 2,2,3 1,1,4'],
  ['a bare side length, which has pressure-release walls', 440, 6.25, 3, '1,2,3 2,2,2 1,1,3'],
  [
    'modes of one shell, ordered by index sum and then by index',
    440,
    scale,
    12,
    '1,2,3 0,2,3 2,2,2 0,0,4 1,1,3 0,1,4 2,2,3 0,3,3 1,1,4 0,1,3 1,3,3 0,0,3',
  ],
  ['a pitch below every mode', 50, scale, 3, '0,0,1 0,1,1 1,1,1'],
])('the modes nearest to a pitch: %s', (_case, pitch, cavity, count, expected) => {
  const modes = resolveNearestCavityModes(pitch, cavity, count);
  expect(modes.map(({ u, v, w }) => `${u},${v},${w}`).join(' ')).toBe(expected);
});

test('a search that makes no sense finds nothing', () => {
  for (const pitch of [0, -1, Number.NaN, Number.POSITIVE_INFINITY])
    expect(resolveNearestCavityModes(pitch, scale, 1)).toEqual([]);
  // A count of 0.5 passes the check for positive numbers, but slicing truncates it to zero.
  for (const count of [0, 0.5, Number.NaN, Number.POSITIVE_INFINITY])
    expect(resolveNearestCavityModes(440, scale, count)).toEqual([]);
  expect(resolveNearestCavityModes(440, 0, 1)).toEqual([]);
});

test('only sounding modes have a frequency', () => {
  // 1480 / (2 · 6.25) · √3 ≈ 205.0748.
  expect(getCavityModeFrequency(1, 1, 1, 6.25)).toBeCloseTo(205.0748, 4);
  // A bare side length implies pressure-release walls, where an index of zero leaves no wave.
  expect(getCavityModeFrequency(0, 0, 1, 6.25)).toBe(0);
  expect(getCavityModeFrequency(0, 0, 0, scale)).toBe(0);
  expect(getCavityModeFrequency(1, 1, 1, { sideLengthMeters: -1 })).toBe(0);
});

test('walls are read beside the scale, never inside it', () => {
  const inside = { acousticScale: { sideLengthMeters: 6.25, boundaryMode: 'dirichlet' } };
  expect(normalizeCavityOptions(inside)).toMatchObject({
    soundSpeedMetersPerSecond: 1480,
    boundaryMode: 'neumann',
  });
  expect(normalizeCavityOptions(dirichlet).boundaryMode).toBe('dirichlet');
  expect(normalizeCavityOptions({ ...dirichlet, boundaryMode: 'Dirichlet' }).boundaryMode).toBe('neumann');
});
