import { expect, test } from 'vitest';
import {
  assertFieldCacheDomain,
  computeGorkovContrastFactors,
  deriveCavityModalFieldCacheBandwidth,
  deriveFieldCachePassbandMaxResolvedWavenumber,
  deriveModalFieldCacheTransferAmplitude,
  FIELD_CACHE_MAX_ACCURATE_MODAL_AXIS_ORDER,
  isModalFamilyResolvedByFieldCache,
  RADIATION_TRACER_PROPERTIES,
  TRACER_CONTRAST,
} from '#engine';

test('the passband is flat up to its reference and falls off above it', () => {
  for (const wavenumber of [8, 0, -20, Number.NaN])
    expect(deriveModalFieldCacheTransferAmplitude(wavenumber)).toBe(1);
  expect(deriveModalFieldCacheTransferAmplitude(9)).toBeCloseTo(0.97464, 5);
  for (const amplitude of [0.25, 0.01]) {
    const edge = deriveFieldCachePassbandMaxResolvedWavenumber(amplitude);
    expect(deriveModalFieldCacheTransferAmplitude(edge)).toBeCloseTo(amplitude, 12);
  }
  expect(deriveFieldCachePassbandMaxResolvedWavenumber(2)).toBe(8);
  expect(deriveFieldCachePassbandMaxResolvedWavenumber(-1)).toBeCloseTo(154.64055753733564, 9);
  expect(deriveFieldCachePassbandMaxResolvedWavenumber(Number.NaN)).toBeCloseTo(31.325648151841975, 9);
});

test('a cavity gives the passband its frequencies', () => {
  const band = deriveCavityModalFieldCacheBandwidth({
    sideLengthMeters: 6.25,
    soundSpeedMetersPerSecond: 1480,
  });
  expect(band.minimumModeFrequencyHz).toBeCloseTo(236.8, 9);
  expect(band.tailMaxFrequencyHz).toBeCloseTo(6604.1, 1);
  const none = deriveCavityModalFieldCacheBandwidth({ sideLengthMeters: 0, soundSpeedMetersPerSecond: 1480 });
  expect(none).toMatchObject({ frequencyScaleHz: 0, tailMaxFrequencyHz: 0 });
  expect(none.tailMaxWavenumber).toBe(band.tailMaxWavenumber);
});

test('the cache draws indices up to 14', () => {
  expect(FIELD_CACHE_MAX_ACCURATE_MODAL_AXIS_ORDER).toBe(14.603960396039604);
  expect(isModalFamilyResolvedByFieldCache({ u: 0, v: 0, w: -14 })).toBe(true);
  for (const family of [undefined, { u: 0, v: 0 }, { u: 0, v: 0, w: 15 }, { u: 0, v: 0, w: Number.NaN }])
    expect(isModalFamilyResolvedByFieldCache(family)).toBe(false);
  expect(() => assertFieldCacheDomain('half-xy')).not.toThrow();
  expect(() => assertFieldCacheDomain('halfXy')).toThrow(
    'must be one of: full, fundamental-xyz, half-yz, half-xy',
  );
});

test('a tracer that is like water feels nothing', () => {
  expect(TRACER_CONTRAST).toEqual({ monopole: 0.9421688042328042, dipole: 0.5243088655862727 });
  const { mediumDensityKgPerM3, mediumSoundSpeedMetersPerSecond } = RADIATION_TRACER_PROPERTIES;
  const water = {
    ...RADIATION_TRACER_PROPERTIES,
    particleDensityKgPerM3: mediumDensityKgPerM3,
    particleAdiabaticBulkModulusPascal: mediumDensityKgPerM3 * mediumSoundSpeedMetersPerSecond ** 2,
  };
  expect(computeGorkovContrastFactors(water)).toEqual({ monopole: 0, dipole: 0 });
});
