import type { AudioFeatureBasis, AudioFeatureBasisSpectrum } from '../contracts/featureProtocol';
import { isAudioFeatureBasis } from '../contracts/featureValidation';
import { nonnegativeInteger } from '../contracts/fieldChecks';

export const AUDIO_FEATURE_BASIS_ARRAY_FIELDS = Object.freeze([
  'familyIndices',
  'familyShells',
  'sourceOverlaps',
  'naturalFrequenciesHz',
  'qualityFactors',
] as const satisfies (keyof AudioFeatureBasis)[]);

/** A mode family as it stands in a basis. */
export interface BasisFamily {
  readonly u: number;
  readonly v: number;
  readonly w: number;
  readonly shellIndex: number;
  readonly sourceAmplitudeOverlap: number;
}

interface BasisShell {
  readonly naturalFrequencyHz: number;
  readonly qualityFactor: number;
}

interface AudioFeatureBasisSource {
  readonly configuration: { readonly sampleRate: number; readonly channelCount: number };
  readonly families: readonly BasisFamily[];
  readonly shells: readonly BasisShell[];
  readonly boundaryMode: AudioFeatureBasis['boundaryMode'];
  readonly exposureSeconds: number;
  readonly spectrum: AudioFeatureBasisSpectrum;
}

export function buildAudioFeatureBasis({
  configuration,
  families,
  shells,
  boundaryMode,
  exposureSeconds,
  spectrum,
}: AudioFeatureBasisSource): AudioFeatureBasis {
  if (!Array.isArray(families) || !Array.isArray(shells))
    throw new TypeError('A basis requires complete family and shell arrays');
  const basis: AudioFeatureBasis = {
    basisConvention: 'rectangular-permutation-v1',
    boundaryMode,
    sampleRate: configuration.sampleRate,
    channelCount: configuration.channelCount,
    exposureSeconds,
    familyCount: families.length,
    shellCount: shells.length,
    familyIndices: Uint16Array.from(families.flatMap(({ u, v, w }) => [u, v, w])),
    familyShells: Uint16Array.from(families, ({ shellIndex }) => shellIndex),
    sourceOverlaps: Float64Array.from(families, ({ sourceAmplitudeOverlap }) => sourceAmplitudeOverlap),
    naturalFrequenciesHz: Float64Array.from(shells, ({ naturalFrequencyHz }) => naturalFrequencyHz),
    qualityFactors: Float64Array.from(shells, ({ qualityFactor }) => qualityFactor),
    spectrum: {
      representation: spectrum.representation,
      frameSize: spectrum.frameSize,
      hopSize: spectrum.hopSize,
      transitions: Float64Array.from(spectrum.transitions),
    },
  };
  // The source values are tested too: 16 bits would wrap a large index into a valid one.
  if (!families.every(fitsSixteenBits) || !isAudioFeatureBasis(basis))
    throw new TypeError('Invalid static audio feature basis');
  return Object.freeze(basis);
}

function fitsSixteenBits({ u, v, w, shellIndex }: BasisFamily): boolean {
  return [u, v, w, shellIndex].every((value) => nonnegativeInteger(value) && value <= 0xffff);
}
