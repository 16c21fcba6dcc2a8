/*
 * Finds the cavity modes whose frequencies lie nearest to a pitch. The pitch becomes a target
 * magnitude, the length of the index vector (u, v, w), and the search lists the sorted triples in
 * a shell around it. If there are too few, a wider shell is listed afresh. The nearest are then
 * returned along with the cavity's properties.
 */
import type { BoundaryMode } from '../contracts/featureProtocol';
import type { CavityOptions, SideLengthOrOptions } from './cavityOptions';
import {
  getFrequencyForMagnitude,
  getMinimumIndexForBoundary,
  getMinimumMagnitudeForBoundary,
  getModeMagnitude,
  getTargetMagnitude,
  hasValidModeIndices,
  isValidCavityOptions,
  normalizeCavityOptions,
} from './cavityOptions';

export const INITIAL_SHELL_HALF_WIDTH = 0.5;
export const SHELL_HALF_WIDTH_STEP = 0.5;
/**
 * The last shell tried has a half-width of 0.5 + 31 · 0.5 = 16; after that the search returns what
 * it has, even if that is fewer than asked for.
 */
export const MAX_SHELL_EXPANSIONS = 32;
const CANDIDATE_TOLERANCE = 1e-9;

/** A mode (u ≤ v ≤ w) and how far it lies from what was asked for. */
interface CavityModeCandidate {
  readonly u: number;
  readonly v: number;
  readonly w: number;
  readonly naturalFrequencyHz: number;
  /**
   * Measured in index units, whereas frequencyError is in hertz.
   */
  readonly magnitudeError: number;
  readonly frequencyError: number;
  readonly modeIndexSum: number;
}

/** A mode near a pitch, together with the cavity it belongs to. */
interface ResolvedCavityMode extends CavityModeCandidate {
  readonly acousticSideLengthMeters: number;
  readonly soundSpeedMetersPerSecond: number;
  readonly boundaryMode: BoundaryMode;
}

/** Nearest first; modes of one shell tie within the tolerance, and their indices put them in order. */
export function compareCavityCandidates(left: CavityModeCandidate, right: CavityModeCandidate): number {
  // Modes of one shell may differ by rounding alone, so a plain comparison would order them by
  // noise. For example, 0,1,4 and 2,2,3 both have a squared magnitude of 17, and the index sums 5
  // and 7 put the first one ahead.
  const frequencyOrder = left.frequencyError - right.frequencyError;
  if (Math.abs(frequencyOrder) > CANDIDATE_TOLERANCE) return frequencyOrder;
  const magnitudeOrder = left.magnitudeError - right.magnitudeError;
  if (Math.abs(magnitudeOrder) > CANDIDATE_TOLERANCE) return magnitudeOrder;
  return left.modeIndexSum - right.modeIndexSum || left.u - right.u || left.v - right.v || left.w - right.w;
}

/** Every canonical mode whose magnitude lies within `shellHalfWidth` of the target, nearest first. */
export function enumerateCanonicalCavityModes(
  targetMagnitude: number,
  targetFrequency: number,
  shellHalfWidth: number,
  options: CavityOptions,
): CavityModeCandidate[] {
  const minimumMagnitude = getMinimumMagnitudeForBoundary(options.boundaryMode);
  const minimumIndex = getMinimumIndexForBoundary(options.boundaryMode);
  // The bound is clamped before squaring, because a negative one would turn positive: a target of
  // 0.3 less 0.5 gives −0.2, whose square is 0.04.
  const lowerSquare = Math.max(minimumMagnitude, targetMagnitude - shellHalfWidth) ** 2;
  const upperSquare = Math.max(minimumMagnitude, targetMagnitude + shellHalfWidth) ** 2;
  const candidates: CavityModeCandidate[] = [];
  // As u is the smallest index, 3u² can't exceed the upper square; likewise u² + 2v² limits v
  // below. An upper square of 17.8 allows u up to 2.
  const highestU = Math.max(minimumIndex, Math.floor(Math.sqrt(upperSquare / 3)));
  for (let u = minimumIndex; u <= highestU; u++) {
    const highestV = Math.floor(Math.sqrt((upperSquare - u * u) / 2));
    for (let v = u; v <= highestV; v++) {
      const base = u * u + v * v;
      // Starting at v or above keeps the triple sorted, so no mode appears twice. With squares
      // from 10.34 to 17.8 and u = 1, v = 2, w runs from ⌈√5.34⌉ = 3 to ⌊√12.8⌋ = 3, which leaves
      // just 1,2,3.
      const lowestW = Math.max(v, Math.ceil(Math.sqrt(Math.max(0, lowerSquare - base))));
      const highestW = Math.floor(Math.sqrt(Math.max(0, upperSquare - base)));
      for (let w = lowestW; w <= highestW; w++) {
        if (!hasValidModeIndices(u, v, w, options.boundaryMode)) continue;
        const magnitude = getModeMagnitude(u, v, w);
        const naturalFrequencyHz = getFrequencyForMagnitude(magnitude, options);
        candidates.push({
          u,
          v,
          w,
          naturalFrequencyHz,
          magnitudeError: Math.abs(magnitude - targetMagnitude),
          frequencyError: Math.abs(naturalFrequencyHz - targetFrequency),
          modeIndexSum: u + v + w,
        });
      }
    }
  }
  return candidates.sort(compareCavityCandidates);
}

/**
 * The `count` modes nearest to a pitch. Modes outside a shell are farther away than any inside it, so the
 * search widens the shell only until it holds enough.
 */
export function resolveNearestCavityModes(
  pitch: number,
  sideLengthOrOptions: SideLengthOrOptions,
  count: number,
): ResolvedCavityMode[] {
  const options = normalizeCavityOptions(sideLengthOrOptions);
  const isAnswerable = [pitch, count].every((value) => Number.isFinite(value) && value > 0);
  if (!isAnswerable || !isValidCavityOptions(options)) return [];
  const targetMagnitude = getTargetMagnitude(pitch, options);
  let candidates: CavityModeCandidate[] = [];
  for (let expansion = 0; expansion < MAX_SHELL_EXPANSIONS && candidates.length < count; expansion++) {
    const halfWidth = INITIAL_SHELL_HALF_WIDTH + expansion * SHELL_HALF_WIDTH_STEP;
    // The list is replaced, not extended: a wider shell contains the narrower one, and appending
    // would repeat its modes.
    candidates = enumerateCanonicalCavityModes(targetMagnitude, pitch, halfWidth, options);
  }
  // A fractional count is rounded down here: 2.5 makes the search look for three modes, and two
  // are returned.
  return candidates.slice(0, count).map((candidate) => ({
    ...candidate,
    acousticSideLengthMeters: options.sideLengthMeters,
    soundSpeedMetersPerSecond: options.soundSpeedMetersPerSecond,
    boundaryMode: options.boundaryMode,
  }));
}

export function resolveCavityModeFamilyForPitch(
  pitch: number,
  sideLengthOrOptions: SideLengthOrOptions,
  count = 1,
): ResolvedCavityMode[] {
  return resolveNearestCavityModes(pitch, sideLengthOrOptions, count);
}
