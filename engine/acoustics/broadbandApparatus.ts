import type { AudioFeatureBasis, BoundaryMode } from '../contracts/featureProtocol';
import { buildAudioFeatureBasis } from './audioFeatureBasis';
import type { PartialAcousticScale } from './modalDamping';
import type { ModalAtlasFamily } from './modalExcitationAtlas';
import { buildModalExcitationAtlas } from './modalExcitationAtlas';
import { modalTransition } from './modalTransition';

export const RESPONSE_SPECTRUM_FRAME_SIZE = 2048;
export const RESPONSE_SPECTRUM_HOP_SIZE = 512;
export const DEFAULT_EXPOSURE_SECONDS = 0.05;

/** What one source is analysed with: the published basis, and a record for each of its shells. */
interface BroadbandApparatus {
  readonly basis: AudioFeatureBasis;
  readonly shells: readonly ModalAtlasFamily[];
}

export interface BroadbandApparatusConfiguration {
  readonly boundaryMode: BoundaryMode;
  readonly cavityAcousticScale: PartialAcousticScale;
  readonly sampleRate: number;
  readonly channelCount: number;
  readonly exposureSeconds?: number | null;
}

export function createBroadbandApparatus(configuration: BroadbandApparatusConfiguration): BroadbandApparatus {
  const { boundaryMode, cavityAcousticScale, sampleRate } = configuration;
  const atlas = buildModalExcitationAtlas({ radius: 1, boundaryMode, cavityAcousticScale });
  // A shell stands where its first family does; the last family speaks for it.
  const shellsByKey = new Map(atlas.map((family) => [family.responseModeKey, family]));
  const shellIndices = new Map([...shellsByKey.keys()].map((key, index) => [key, index]));
  const shells = [...shellsByKey.values()];
  const basis = buildAudioFeatureBasis({
    configuration,
    families: atlas.map(({ u, v, w, responseModeKey, sourceCouplingAmplitude, sourceProjectionWeight }) => ({
      u,
      v,
      w,
      shellIndex: shellIndices.get(responseModeKey)!,
      sourceAmplitudeOverlap: sourceCouplingAmplitude * sourceProjectionWeight,
    })),
    shells,
    boundaryMode,
    exposureSeconds: configuration.exposureSeconds ?? DEFAULT_EXPOSURE_SECONDS,
    spectrum: {
      representation: 'finite-response-window-v1',
      frameSize: RESPONSE_SPECTRUM_FRAME_SIZE,
      hopSize: RESPONSE_SPECTRUM_HOP_SIZE,
      transitions: Float64Array.from(
        shells.flatMap(({ naturalFrequencyHz, qualityFactor }) => {
          const angular = 2 * Math.PI * naturalFrequencyHz;
          return modalTransition(angular, angular / qualityFactor, 1 / sampleRate);
        }),
      ),
    },
  });
  return { basis, shells };
}
