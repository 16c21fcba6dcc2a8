/*
 * Checks the force of the centred source on single mode families against worked values, then the
 * families it leaves silent and the profiles it refuses. Force and amplitude are tested apart
 * because the force is signed and unbounded by one, while the amplitude is a clamped ratio.
 */
import { expect, test } from 'vitest';
import {
  buildModalSourceProfileCacheKey,
  computeRectangularModalSourceCoupling,
  DEFAULT_MODAL_SOURCE_PROFILE,
  type GaussianSourceProfile,
} from '#engine';

/**
 * A thousand times the default width. For 0,0,2 the phase becomes π, and exp(-π²/2) leaves about
 * 0.0072 of the coupling.
 */
const wide = { ...DEFAULT_MODAL_SOURCE_PROFILE, standardDeviationNormalized: 1 };

// The force for 0,0,2 is near -√2 * √3, the √3 coming from its three orderings. For 1,1,3 the
// uniform return adds to the core's pull, so the ratio of about 1.09 is clamped to 1.
test.each([
  ['neumann', [0, 0, 2], undefined, -2.449478, 0.999995],
  ['neumann', [2, 2, 2], undefined, -2.828385, 0.999985],
  ['neumann', [0, 0, 2], wide, -0.0176164, 0.00719188],
  ['dirichlet', [1, 1, 1], undefined, 2.098648, 0.741984],
  ['dirichlet', [1, 1, 3], undefined, -5.320245, 1],
] as const)('%s walls, family %j', (boundaryMode, [u, v, w], sourceProfile, force, amplitude) => {
  const coupling = computeRectangularModalSourceCoupling({ u, v, w, boundaryMode, sourceProfile });
  expect(coupling.sourceSupported).toBe(true);
  expect(coupling.generalizedForce).toBeCloseTo(force, 6);
  expect(coupling.couplingAmplitude).toBeCloseTo(amplitude, 6);
});

test('a centred source never drives a family with a node at the centre, nor the constant mode', () => {
  const silent = { generalizedForce: 0, couplingAmplitude: 0, couplingEnergy: 0, sourceSupported: false };
  // Two of these vanish at the centre and on average. The constant mode has 1 for both, and they
  // cancel in the subtraction.
  for (const [boundaryMode, u, v, w] of [
    ['neumann', 0, 0, 1],
    ['neumann', 0, 0, 0],
    ['dirichlet', 1, 2, 3],
  ] as const)
    expect(computeRectangularModalSourceCoupling({ u, v, w, boundaryMode })).toEqual(silent);
});

test.each<[string, object | null, string]>([
  ['none at all', null, 'zero-mean-unit-core-integral gaussian-volume'],
  ['another kind and no width', { kind: 'point', standardDeviationNormalized: 0 }, 'gaussian-volume source'],
  ['no width', { standardDeviationNormalized: 0 }, '(0, 2]'],
  ['a width beyond the cavity', { standardDeviationNormalized: 2.5 }, '(0, 2]'],
  ['off centre', { centerNormalized: [0, 0, 0.1] }, 'remain centered'],
])('refuses a source profile: %s', (_case, change, message) => {
  // A null must stay null: undefined would select the default profile and nothing would throw.
  const profile = change && ({ ...DEFAULT_MODAL_SOURCE_PROFILE, ...change } as GaussianSourceProfile);
  expect(() => buildModalSourceProfileCacheKey(profile as GaussianSourceProfile)).toThrow(message);
});
