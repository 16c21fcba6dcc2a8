import {
  type AudioFeatureBasis,
  type AudioFeatureObservationPacket,
  type BoundaryMode,
  buildAudioFeatureBasis,
  modalTransition,
} from '#engine';
import { ringShell, transformBin } from './fieldTwin';

const SAMPLE_RATE = 8000;
const FRAME_SIZE = 256;

/** Few enough modes to follow one by one: some alone in their shell, some sharing one, one ringing very long. */
const FAMILIES = {
  neumann: [
    { u: 0, v: 0, w: 2, shell: 0, overlap: 0.9 },
    { u: 0, v: 2, w: 2, shell: 1, overlap: -0.6 },
    { u: 2, v: 2, w: 4, shell: 2, overlap: 0.5 },
    { u: 0, v: 0, w: 6, shell: 3, overlap: 0.4 },
    { u: 2, v: 4, w: 4, shell: 3, overlap: -0.3 },
    { u: 0, v: 4, w: 6, shell: 4, overlap: 0.2 },
  ],
  dirichlet: [
    { u: 1, v: 1, w: 1, shell: 0, overlap: 0.9 },
    { u: 1, v: 1, w: 3, shell: 1, overlap: -0.6 },
    { u: 1, v: 3, w: 3, shell: 2, overlap: 0.5 },
    { u: 1, v: 1, w: 5, shell: 3, overlap: 0.4 },
    { u: 3, v: 3, w: 3, shell: 3, overlap: 0.3 },
    { u: 1, v: 3, w: 5, shell: 4, overlap: 0.2 },
  ],
} as const;
const SHELLS = [
  { naturalFrequencyHz: 237, qualityFactor: 30 },
  { naturalFrequencyHz: 335, qualityFactor: 12 },
  { naturalFrequencyHz: 580, qualityFactor: 3000 },
  { naturalFrequencyHz: 710, qualityFactor: 8 },
  { naturalFrequencyHz: 854, qualityFactor: 20 },
];

export function createSyntheticBasis(boundaryMode: BoundaryMode, channelCount = 2): AudioFeatureBasis {
  return buildAudioFeatureBasis({
    configuration: { sampleRate: SAMPLE_RATE, channelCount },
    families: FAMILIES[boundaryMode].map(({ u, v, w, shell, overlap }) => ({
      u,
      v,
      w,
      shellIndex: shell,
      sourceAmplitudeOverlap: overlap,
    })),
    shells: SHELLS,
    boundaryMode,
    exposureSeconds: 0.05,
    spectrum: {
      representation: 'finite-response-window-v1',
      frameSize: FRAME_SIZE,
      hopSize: FRAME_SIZE / 4,
      transitions: Float64Array.from(
        SHELLS.flatMap(({ naturalFrequencyHz, qualityFactor }) => {
          const angular = 2 * Math.PI * naturalFrequencyHz;
          return modalTransition(angular, angular / qualityFactor, 1 / SAMPLE_RATE);
        }),
      ),
    },
  });
}

/** A repeatable stand-in for noise, -1 … 1. */
export function createNoise(seed: number) {
  let state = seed;
  return () => {
    state = (state * 48271) % 2147483647;
    return (2 * state) / 2147483647 - 1;
  };
}

/** One frame of noise in a cavity that already rings: the observation of it, and how each shell really moved. */
export function createSyntheticObservation(basis: AudioFeatureBasis, seed: number, loudness = 0.1) {
  const { shellCount, channelCount, sourceOverlaps, familyShells } = basis;
  const noise = createNoise(seed);
  const draw = (length: number) => Float64Array.from({ length }, () => loudness * noise());
  const inputs = Array.from({ length: channelCount }, () => draw(FRAME_SIZE));
  const responses = inputs.map((input) =>
    Array.from({ length: shellCount }, (_, shell) =>
      ringShell(basis, shell, input, [loudness * noise(), loudness * noise()]),
    ),
  );
  const inputSpectrum = inputs.flatMap((input) =>
    Array.from({ length: FRAME_SIZE / 2 + 1 }, (_, bin) => transformBin(input, bin)).flat(),
  );
  const boundaryDelta = responses.flatMap((shells) =>
    shells.flatMap(({ pressures, velocities, end }) => [end[0] - pressures[0]!, end[1] - velocities[0]!]),
  );
  // Moments as averages of products, so that they are those of some sound.
  const average = () => {
    const states = [draw(shellCount), draw(shellCount), draw(shellCount)];
    return Float64Array.from({ length: shellCount ** 2 }, (_, at) =>
      states.reduce((sum, state) => sum + state[Math.floor(at / shellCount)]! * state[at % shellCount]!, 0),
    );
  };
  const [pressureMoments, velocityMoments] = [average(), average()];
  const normalizationEnergy = familyShells.reduce((sum, shell, family) => {
    const diagonal = shell * (shellCount + 1);
    return sum + sourceOverlaps[family]! ** 2 * (pressureMoments[diagonal]! + velocityMoments[diagonal]!);
  }, 0);
  const observation = {
    pressureMoments,
    velocityMoments,
    normalizationEnergy,
    spectrum: {
      frameEndSample: (FRAME_SIZE / 4) * seed,
      inputSpectrum: Float64Array.from(inputSpectrum),
      boundaryDelta: Float64Array.from(boundaryDelta),
    },
  } satisfies Partial<AudioFeatureObservationPacket>;
  return { observation, responses };
}
