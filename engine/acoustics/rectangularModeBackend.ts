/*
 * Gathers the mode calculations for a rectangular cavity into one frozen backend and picks a
 * backend by geometry. Requests arrive in the renderer's terms, a radius with an optional scale
 * and walls, and are turned into cavity options before modes are listed or searched for.
 */
import type { BoundaryMode } from '../contracts/featureProtocol';
import { BOUNDARY_MODES, normalizeBoundaryMode } from './boundaryMode';
import type { CavityGeometry } from './cavityGeometry';
import { resolveEffectiveCavityGeometry } from './cavityGeometry';
import type { SideLengthOrOptions } from './cavityOptions';
import {
  getFrequencyForMagnitude,
  getMinimumIndexForBoundary,
  getModeMagnitude,
  isValidCavityOptions,
  normalizeCavityOptions,
} from './cavityOptions';
import { computeRectangularModalSourceCoupling } from './modalSourceCoupling';
import {
  getRectangularModeFamilyKey,
  getRectangularModeShellKey,
  summarizeRectangularModalSlotTopologyRange,
  summarizeRectangularModalTopology,
} from './modalTopology';
import { evaluatePermutationFamilyMode } from './modeField';
import { resolveCavityModeFamilyForPitch } from './nearestCavityModes';
import { getUniquePermutationCount } from './permutationFamily';

type AcousticScaleInput = Extract<SideLengthOrOptions, object>['acousticScale'];

/** A cavity as the renderer knows it; without an acoustic scale its visual radius serves as the side length. */
interface ModalSolveRequest {
  readonly radius: number;
  readonly acousticScale?: AcousticScaleInput;
  readonly boundaryMode?: string | null;
}

/** A canonical mode (u ≤ v ≤ w) that the excitation atlas may take up. */
interface AtlasCandidate {
  readonly u: number;
  readonly v: number;
  readonly w: number;
  readonly naturalFrequencyHz: number;
}

/**
 * A given scale is used with the given walls, or rigid ones if none are named. Without a scale the
 * radius becomes the side length. If walls are missing as well, the bare number is passed on, and
 * a bare side length means pressure-release walls, so the default walls depend on whether a scale
 * is present.
 */
export function resolveModalSolveOptions({
  radius,
  acousticScale,
  boundaryMode,
}: ModalSolveRequest): SideLengthOrOptions {
  // Absence has to stay distinct from a named mode, as the two returns below treat it differently.
  const walls: BoundaryMode | null = boundaryMode == null ? null : normalizeBoundaryMode(boundaryMode);
  if (acousticScale != null) return { acousticScale, boundaryMode: walls ?? BOUNDARY_MODES.neumann };
  return walls ? { acousticScale: { sideLengthMeters: radius }, boundaryMode: walls } : radius;
}

function enumerateAtlasCandidates({
  maximumAxisOrder = 0,
  ...request
}: ModalSolveRequest & { readonly maximumAxisOrder?: number }): AtlasCandidate[] {
  const options = normalizeCavityOptions(resolveModalSolveOptions(request));
  // Fractions are rounded down and negative orders become 0, which lists nothing because w starts
  // at 1.
  const maximumOrder = Math.max(0, Math.floor(maximumAxisOrder));
  // An invalid cavity still yields its candidates, at 0 Hz, so the set of triples depends only on
  // the order and the walls.
  const isSounding = isValidCavityOptions(options);
  const candidates: AtlasCandidate[] = [];
  // Sorted loops list each family once, and starting w at 1 leaves out 0,0,0. Up to order 2 this
  // gives nine triples when u starts at 0, and four when it starts at 1.
  for (let u = getMinimumIndexForBoundary(options.boundaryMode); u <= maximumOrder; u++)
    for (let v = u; v <= maximumOrder; v++)
      for (let w = Math.max(v, 1); w <= maximumOrder; w++)
        candidates.push({
          u,
          v,
          w,
          naturalFrequencyHz: isSounding ? getFrequencyForMagnitude(getModeMagnitude(u, v, w), options) : 0,
        });
  return candidates;
}

/** Everything the rest of the engine asks of a cavity's geometry. */
export const RECTANGULAR_MODE_BACKEND = Object.freeze({
  cavityGeometry: 'rectangular',
  getModeShellKey: getRectangularModeShellKey,
  getModeFamilyKey: getRectangularModeFamilyKey,
  summarizeModalTopology: summarizeRectangularModalTopology,
  summarizeModalSlotTopologyRange: summarizeRectangularModalSlotTopologyRange,
  enumerateAtlasCandidates,
  // Whatever is left after pitch and count describes the cavity and goes through the same
  // conversion as the atlas candidates, so both see the same walls and side length.
  solveTermsForPitch: ({
    pitch,
    count = 1,
    ...request
  }: ModalSolveRequest & { readonly pitch: number; readonly count?: number }) =>
    resolveCavityModeFamilyForPitch(pitch, resolveModalSolveOptions(request), count),
  evaluateMode: evaluatePermutationFamilyMode,
  computeSourceCoupling: computeRectangularModalSourceCoupling,
  /** How many standing waves must be evaluated for a slot: one for each ordering of its indices. */
  getSlotEvaluationCost: (slots: ArrayLike<number>, offset: number) =>
    getUniquePermutationCount(slots[offset] ?? 0, slots[offset + 1] ?? 0, slots[offset + 2] ?? 0),
} as const);

type ModalGeometryBackend = typeof RECTANGULAR_MODE_BACKEND;

/**
 * Partial, because a geometry may have no backend of its own; the lookup below then falls back to
 * the rectangular one.
 */
const BACKENDS: Partial<Record<CavityGeometry, ModalGeometryBackend>> = {
  rectangular: RECTANGULAR_MODE_BACKEND,
};

export function getModalGeometryBackend(requestedGeometry?: CavityGeometry): ModalGeometryBackend {
  return BACKENDS[resolveEffectiveCavityGeometry(requestedGeometry)] ?? RECTANGULAR_MODE_BACKEND;
}
