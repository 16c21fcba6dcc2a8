import { expect, test } from 'vitest';
import {
  CAVITY_ACOUSTIC_DEFAULTS,
  createBroadbandApparatus,
  isAudioFeatureBasis,
  modalTransition,
} from '#engine';

const configuration = {
  boundaryMode: 'neumann',
  cavityAcousticScale: CAVITY_ACOUSTIC_DEFAULTS,
  sampleRate: 48000,
  channelCount: 2,
} as const;

test('the default apparatus has 85 families in 59 shells', () => {
  const { basis, shells } = createBroadbandApparatus(configuration);
  expect(isAudioFeatureBasis(basis)).toBe(true);
  expect(Object.isFrozen(basis)).toBe(true);
  expect([basis.familyCount, basis.shellCount, shells.length]).toEqual([85, 59, 59]);
  expect(basis.exposureSeconds).toBe(0.05);
  expect([...basis.familyShells.slice(0, 6)]).toEqual([0, 1, 2, 3, 4, 5]);
  expect([...basis.naturalFrequenciesHz]).toEqual(shells.map(({ naturalFrequencyHz }) => naturalFrequencyHz));
});

test.each([
  ['walls of an unknown kind', { boundaryMode: 'rigid' as 'neumann' }],
  ['an exposure shorter than a sample', { exposureSeconds: 0 }],
  ['shells above half the sample rate', { sampleRate: 4000 }],
  ['no sample rate', { sampleRate: 0 }],
  ['three channels', { channelCount: 3 }],
])('refuses %s', (_case, change) => {
  expect(() => createBroadbandApparatus({ ...configuration, ...change })).toThrow(
    'Invalid static audio feature basis',
  );
});

test('a step of a shell is the exact solution of its resonator', () => {
  const angular = 2 * Math.PI * 236.8;
  const first = modalTransition(angular, angular / 29.830021466999103, 1 / 48000);
  const expected = [
    0.9984813798015958, -0.030975987295357423, 0.030975987295357423, 0.9995197963287051,
    0.0010384165271093118, 1.609799952126136e-5,
  ];
  for (const [index, element] of expected.entries()) expect(first[index]).toBeCloseTo(element, 15);

  // Many short steps of held input end where one long one does, also where the series must be doubled up.
  for (const [frequency, quality] of [
    [5000, 100],
    [10000, 0.5],
  ] as const) {
    const omega = 2 * Math.PI * frequency;
    const long = modalTransition(omega, omega / quality, 1 / 48000);
    const short = modalTransition(omega, omega / quality, 1 / 48000 / 64);
    let [pressure, velocity] = [0.3, -0.7];
    for (let step = 0; step < 64; step++)
      [pressure, velocity] = [
        short[0] * pressure + short[1] * velocity + short[4] * 0.9,
        short[2] * pressure + short[3] * velocity + short[5] * 0.9,
      ];
    expect(pressure).toBeCloseTo(long[0] * 0.3 + long[1] * -0.7 + long[4] * 0.9, 12);
    expect(velocity).toBeCloseTo(long[2] * 0.3 + long[3] * -0.7 + long[5] * 0.9, 12);
  }
  expect(modalTransition(angular, 1, 0)).toEqual([1, 0, 0, 1, 0, 0]);
  for (const time of [-1, Number.POSITIVE_INFINITY, Number.NaN])
    expect(modalTransition(angular, 1, time).every(Number.isNaN)).toBe(true);
});
