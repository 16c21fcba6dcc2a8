/*
 * Tests the checks on feature bases, observations, admitted pairs and lease ids through the
 * package entry `#engine`. The bases are built by hand so that their numbers sit on the limits,
 * while the observations vary one recorded model. In both tables a row overrides fields of a
 * record that passes unchanged, so a refusal comes from the change that the row names.
 */
import { expect, test } from 'vitest';
import {
  type AudioFeatureBasis,
  type AudioFeatureObservationPacket,
  audioFeatureObservationMatchesTopology,
  createAdmittedAudioFeatureModel,
  isAudioCaptureLease,
  isAudioFeatureBasis,
  isAudioFeatureObservationPacket,
} from '#engine';
import { readRecordedModel } from '../../tests/sounds/recordedModel';

const { topology, observation } = readRecordedModel('chord');

/**
 * The defaults touch several limits at once: 24000 Hz is half of 48000, the exposure is exactly
 * one sample and the quality is 0.5. The two families share shell 0, which is allowed. Arrays are
 * made anew on every call, and `change` replaces whole fields.
 */
const basis = (change: Partial<Record<keyof AudioFeatureBasis, unknown>> = {}) => ({
  basisConvention: 'rectangular-permutation-v1',
  boundaryMode: 'neumann',
  sampleRate: 48000,
  channelCount: 2,
  exposureSeconds: 1 / 48000,
  familyCount: 2,
  shellCount: 1,
  familyIndices: Uint16Array.of(0, 0, 6, 2, 4, 4),
  familyShells: Uint16Array.of(0, 0),
  sourceOverlaps: Float64Array.of(-1, 1),
  naturalFrequenciesHz: Float64Array.of(24000),
  qualityFactors: Float64Array.of(0.5),
  spectrum: spectrum(),
  ...change,
});

/**
 * The default step decays: its determinant is 0.9 · 0.9 + 0.1 · 0.1 = 0.82, between 0 and 1.
 */
const spectrum = (frameSize = 8, hopSize = 8, transition = [0.9, -0.1, 0.1, 0.9, 0, 0]) => ({
  representation: 'finite-response-window-v1',
  frameSize,
  hopSize,
  transitions: Float64Array.from(transition),
});

/**
 * Takes six indices, three for each of the two default families; another number would be refused
 * for its length.
 */
const families = (...indices: number[]) => ({ familyIndices: Uint16Array.from(indices) });

// The pressure-release rows must replace the indices too, because the default ones are even. Of
// the two refused steps, the first is a quarter turn with determinant 1 and the second has
// determinant 0.
test.each<[string, boolean, ReturnType<typeof families> | Partial<Record<keyof AudioFeatureBasis, unknown>>]>(
  [
    ['everything at its limit', true, {}],
    [
      'odd families between pressure-release walls',
      true,
      { boundaryMode: 'dirichlet', ...families(1, 1, 5, 3, 3, 3) },
    ],
    [
      'an even index between pressure-release walls',
      false,
      { boundaryMode: 'dirichlet', ...families(1, 1, 5, 1, 2, 3) },
    ],
    ['the constant mode', false, families(0, 0, 0, 2, 4, 4)],
    ['an odd index between rigid walls', false, families(0, 1, 2, 2, 4, 4)],
    ['indices out of order', false, families(2, 0, 4, 2, 4, 4)],
    ['one family twice', false, families(2, 4, 4, 2, 4, 4)],
    ['a shell that does not exist', false, { familyShells: Uint16Array.of(0, 1) }],
    ['a frequency above half the sample rate', false, { naturalFrequenciesHz: Float64Array.of(24000.1) }],
    ['a frequency of zero', false, { naturalFrequenciesHz: Float64Array.of(0) }],
    ['a quality below a half', false, { qualityFactors: Float64Array.of(0.49) }],
    ['an exposure shorter than a sample', false, { exposureSeconds: 1 / 48001 }],
    ['numbers of another width', false, { qualityFactors: Float32Array.of(1) }],
    ['a frame that is no power of two', false, { spectrum: spectrum(12) }],
    ['a hop that does not divide the frame', false, { spectrum: spectrum(8, 3) }],
    ['a ringing that never ends', false, { spectrum: spectrum(8, 8, [0, -1, 1, 0, 0, 0]) }],
    ['a step without return', false, { spectrum: spectrum(8, 8, [0, 0, 0, 0, 0, 0]) }],
    ['more families than 16 bits can count', false, { familyCount: 65536 }],
  ],
)('a basis with %s: %s', (_case, expected, change) => {
  expect(isAudioFeatureBasis(basis(change))).toBe(expected);
});

// All but `{}` fail as records; `{}` gets further and fails on its first missing field.
test('a record that is none is refused, never thrown at', () => {
  for (const value of [null, undefined, [], 5, 'basis', {}]) {
    expect(isAudioFeatureBasis(value)).toBe(false);
    expect(isAudioFeatureObservationPacket(value)).toBe(false);
    expect(audioFeatureObservationMatchesTopology(value, topology)).toBe(false);
  }
});

const { endSample, normalizationEnergy } = observation;

// The last two rows move `inputEndSample` along with `endSample`, keeping the delay at 2560 − 512
// = 2559 − 511 = 2048. Otherwise the delay check would refuse them before the age of the spectrum
// is compared with the hop.
test.each<[string, boolean, Partial<Record<keyof AudioFeatureObservationPacket, unknown>>]>([
  ['nothing changed', true, {}],
  ['no new samples', true, { startSample: endSample }],
  ['samples that run backwards', false, { startSample: endSample + 1 }],
  ['a delay that does not add up', false, { preparationDelayFrames: 0 }],
  ['another protocol', false, { protocolVersion: 2 }],
  ['frame 0', false, { frameId: 0 }],
  ['a phase of its own', false, { sourcePhase: 'ended' }],
  ['three channels', false, { pressure: new Float64Array(3 * 59), velocity: new Float64Array(3 * 59) }],
  ['a topology to come', false, { topologyRevision: 2 }],
  ['a rounding in its energy', true, { normalizationEnergy: normalizationEnergy * (1 + 1e-13) }],
  ['another energy', false, { normalizationEnergy: normalizationEnergy * (1 + 1e-11) }],
  [
    'a spectrum that is a whole hop old',
    false,
    { endSample: endSample + 512, inputEndSample: endSample + 2560 },
  ],
  [
    'a spectrum that is nearly a hop old',
    true,
    { endSample: endSample + 511, inputEndSample: endSample + 2559 },
  ],
])('an observation with %s belongs to its topology: %s', (_case, expected, change) => {
  expect(audioFeatureObservationMatchesTopology({ ...observation, ...change }, topology)).toBe(expected);
});

// Works on a shallow copy because admission freezes the observation it is given, and the recorded
// one is shared with the other tests. The topology is not copied, so it stays frozen afterwards.
test('admission freezes a pair and answers a model of its own each time', () => {
  const copy = { ...observation };
  const [first, second] = [0, 1].map(() => createAdmittedAudioFeatureModel(copy, topology));
  expect(Object.isFrozen(copy)).toBe(true);
  expect(first).toEqual(second);
  expect(first).not.toBe(second);
  expect(createAdmittedAudioFeatureModel({ ...observation, frameId: -1 }, topology)).toBeNull();
  expect(createAdmittedAudioFeatureModel(observation, null)).toBeNull();
});

test.each([
  ['x'.repeat(128), true],
  ['x'.repeat(129), false],
  ['a b', true],
  ['', false],
  [' a', false],
  ['a\n', false],
])('the lease id %j: %s', (leaseId, expected) => {
  // The additional field shows that unknown members are ignored.
  expect(isAudioCaptureLease({ version: 1, leaseId, hostTimeNs: 5n })).toBe(expected);
  // A version given as text fails whatever the id is.
  expect(isAudioCaptureLease({ version: '1', leaseId })).toBe(false);
});
