/*
 * Compares two feature bases field by field: plain values first, then the numeric arrays, then the
 * spectrum settings and their transitions. It stops at the first difference.
 */
import { AUDIO_FEATURE_BASIS_ARRAY_FIELDS } from '../acoustics/audioFeatureBasis';
import type { AudioFeatureBasis } from '../contracts/featureProtocol';

const SCALAR_FIELDS = [
  'basisConvention',
  'boundaryMode',
  'sampleRate',
  'channelCount',
  'exposureSeconds',
  'familyCount',
  'shellCount',
] as const satisfies (keyof AudioFeatureBasis)[];

/**
 * The spectrum's transitions are an array, which !== would compare by identity, so they are
 * compared by element instead.
 */
const SPECTRUM_FIELDS = ['representation', 'frameSize', 'hopSize'] as const;

/** Whether two bases describe the very same apparatus, to the last bit; revisions don't count. */
export function areAudioFeatureBasesEqual(
  first: AudioFeatureBasis | null | undefined,
  second: AudioFeatureBasis | null | undefined,
): boolean {
  // Two absent bases count as equal, even if one is null and the other undefined.
  if (first === second || (!first && !second)) return true;
  if (!first || !second) return false;
  return (
    SCALAR_FIELDS.every((field) => first[field] === second[field]) &&
    AUDIO_FEATURE_BASIS_ARRAY_FIELDS.every((field) => haveEqualElements(first[field], second[field])) &&
    SPECTRUM_FIELDS.every((field) => first.spectrum[field] === second.spectrum[field]) &&
    haveEqualElements(first.spectrum.transitions, second.spectrum.transitions)
  );
}

function haveEqualElements(first: Float64Array | Uint16Array, second: Float64Array | Uint16Array): boolean {
  if (first.length !== second.length) return false;
  // NaN differs from itself, so two separate arrays holding NaN at the same place are unequal.
  for (let index = 0; index < first.length; index++) if (first[index] !== second[index]) return false;
  return true;
}
