import { clamp01 } from '../numbers/clamp';
import { BOUNDARY_MODES, normalizeBoundaryMode } from './boundaryMode';
import { getModeMagnitude } from './cavityOptions';
import { BASIS_ANGULAR_WAVENUMBER_PER_INDEX } from './fieldCachePassband';
import { getUniquePermutationCount } from './permutationFamily';

/**
 * What drives the cavity: a compact Gaussian core at its centre, less a uniform return over the whole volume,
 * so that the source as a whole neither adds nor takes water. Lengths count in half-sides of the cavity.
 */
export interface GaussianSourceProfile {
  readonly kind: 'gaussian-volume';
  readonly standardDeviationNormalized: number;
  readonly normalization: 'zero-mean-unit-core-integral';
  readonly centerNormalized: readonly number[];
  readonly semantic?: string;
}

export const DEFAULT_MODAL_SOURCE_PROFILE: GaussianSourceProfile = Object.freeze({
  kind: 'gaussian-volume',
  standardDeviationNormalized: 0.001,
  normalization: 'zero-mean-unit-core-integral',
  centerNormalized: Object.freeze([0, 0, 0]),
  semantic: 'centered-zero-mean-gaussian-drive-in-cubical-cavity',
});

/** How strongly the source drives one family: the signed force, and its share of what the centre could take. */
interface ModalSourceCoupling {
  readonly generalizedForce: number;
  readonly couplingAmplitude: number;
  readonly couplingEnergy: number;
  readonly sourceSupported: boolean;
}

/** Of a family that the source doesn't reach. */
const SILENT_COUPLING: ModalSourceCoupling = Object.freeze({
  generalizedForce: 0,
  couplingAmplitude: 0,
  couplingEnergy: 0,
  sourceSupported: false,
});

export function normalizeGaussianSourceProfile(sourceProfile: GaussianSourceProfile): {
  readonly standardDeviationNormalized: number;
} {
  if (
    sourceProfile?.kind !== 'gaussian-volume' ||
    sourceProfile.normalization !== 'zero-mean-unit-core-integral'
  )
    throw new TypeError('Modal source profile must be a zero-mean-unit-core-integral gaussian-volume source');
  const { standardDeviationNormalized, centerNormalized } = sourceProfile;
  if (
    !Number.isFinite(standardDeviationNormalized) ||
    standardDeviationNormalized <= 0 ||
    standardDeviationNormalized > 2
  )
    throw new TypeError('Modal source standardDeviationNormalized must be in (0, 2]');
  if (
    !Array.isArray(centerNormalized) ||
    centerNormalized.length !== 3 ||
    centerNormalized.some((coordinate) => coordinate !== 0)
  )
    throw new TypeError('The declared modal source must remain centered at normalized [0, 0, 0]');
  return { standardDeviationNormalized };
}

/** The mean of an axis basis over the cavity. */
export function uniformAxisBasisAverage(index: number, boundaryMode?: string | null): number {
  const order = Math.max(0, Math.round(index));
  if (normalizeBoundaryMode(boundaryMode) === BOUNDARY_MODES.neumann) return order === 0 ? 1 : 0;
  return order % 2 === 0 ? 0 : (2 * Math.SQRT2) / (order * Math.PI);
}

/** The value of an axis basis at the centre of the cavity. */
export function centeredAxisBasisValue(index: number, boundaryMode?: string | null): number {
  const order = Math.max(0, Math.round(index));
  if (normalizeBoundaryMode(boundaryMode) === BOUNDARY_MODES.neumann) {
    if (order === 0) return 1;
    return order % 2 === 1 ? 0 : order % 4 === 0 ? Math.SQRT2 : -Math.SQRT2;
  }
  return order % 2 === 0 ? 0 : order % 4 === 1 ? Math.SQRT2 : -Math.SQRT2;
}

export function computeRectangularModalSourceCoupling({
  u,
  v,
  w,
  boundaryMode = BOUNDARY_MODES.neumann,
  sourceProfile = DEFAULT_MODAL_SOURCE_PROFILE,
}: {
  readonly u: number;
  readonly v: number;
  readonly w: number;
  readonly boundaryMode?: string | null;
  readonly sourceProfile?: GaussianSourceProfile;
}): ModalSourceCoupling {
  const { standardDeviationNormalized } = normalizeGaussianSourceProfile(sourceProfile);
  const centered =
    centeredAxisBasisValue(u, boundaryMode) *
    centeredAxisBasisValue(v, boundaryMode) *
    centeredAxisBasisValue(w, boundaryMode);
  const uniform =
    uniformAxisBasisAverage(u, boundaryMode) *
    uniformAxisBasisAverage(v, boundaryMode) *
    uniformAxisBasisAverage(w, boundaryMode);
  if (centered === 0 && uniform === 0) return SILENT_COUPLING;
  const permutationScale = Math.sqrt(getUniquePermutationCount(u, v, w));
  const centeredValue = permutationScale * centered;
  // The core smears over the wave: its overlap falls with the phase that one standard deviation spans.
  const contactPhase =
    standardDeviationNormalized * BASIS_ANGULAR_WAVENUMBER_PER_INDEX * getModeMagnitude(u, v, w);
  const force = centeredValue * Math.exp(-0.5 * contactPhase ** 2) - permutationScale * uniform;
  if (!(Math.abs(force) > Number.EPSILON)) return SILENT_COUPLING;
  const couplingAmplitude = clamp01(Math.abs(force) / Math.max(Math.abs(centeredValue), Number.EPSILON));
  return {
    generalizedForce: force,
    couplingAmplitude,
    couplingEnergy: clamp01(couplingAmplitude ** 2),
    sourceSupported: true,
  };
}

export function buildModalSourceProfileCacheKey(
  sourceProfile: GaussianSourceProfile = DEFAULT_MODAL_SOURCE_PROFILE,
): string {
  normalizeGaussianSourceProfile(sourceProfile);
  const { kind, normalization, semantic = '', centerNormalized, standardDeviationNormalized } = sourceProfile;
  return [kind, normalization, semantic, centerNormalized.join(','), standardDeviationNormalized].join(':');
}
