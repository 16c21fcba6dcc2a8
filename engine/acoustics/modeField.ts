/*
 * Evaluates standing waves in a box as products of three one-axis functions, together with their
 * first and second derivatives. A family evaluation finds the distinct orderings of the indices,
 * samples each one at the same point, then adds the samples quantity by quantity under a common
 * factor. Nothing is kept between calls.
 */
import { evaluateBoundaryBasis } from './axisBasis';
import { normalizeBoundaryMode } from './boundaryMode';
import { getPermutationFamily } from './permutationFamily';

/** A standing wave at one point of the cavity: its value, gradient and second derivatives. */
interface ModeFieldSample {
  field: number;
  gradX: number;
  gradY: number;
  gradZ: number;
  /**
   * Mixed second derivatives don't depend on the order of differentiation, so six numbers cover
   * all nine entries.
   */
  hessianXX: number;
  hessianYY: number;
  hessianZZ: number;
  hessianXY: number;
  hessianXZ: number;
  hessianYZ: number;
}

/** The normalised sum of all orderings of a triple, which sound together. */
interface FamilyFieldSample extends ModeFieldSample {
  normalization: number;
  permutationCount: number;
}

export interface ModeFieldPoint {
  /**
   * The indices belong to axes by position: u goes with x, v with y and w with z.
   */
  readonly u: number;
  readonly v: number;
  readonly w: number;
  readonly x: number;
  readonly y: number;
  readonly z: number;
  /** π when absent: the cavity then spans −1 to 1 on every axis. */
  readonly scale?: number;
  readonly boundaryMode?: string | null;
}

export function evaluateSinglePermutationMode({
  u,
  v,
  w,
  x,
  y,
  z,
  scale = Math.PI,
  boundaryMode,
}: ModeFieldPoint): ModeFieldSample {
  const walls = normalizeBoundaryMode(boundaryMode);
  const alongX = evaluateBoundaryBasis(u, x, scale, walls);
  const alongY = evaluateBoundaryBasis(v, y, scale, walls);
  const alongZ = evaluateBoundaryBasis(w, z, scale, walls);
  // Each factor depends on one coordinate alone, so a derivative replaces only the factor of its
  // own axis.
  return {
    field: alongX.value * alongY.value * alongZ.value,
    gradX: alongX.derivative * alongY.value * alongZ.value,
    gradY: alongX.value * alongY.derivative * alongZ.value,
    gradZ: alongX.value * alongY.value * alongZ.derivative,
    hessianXX: alongX.secondDerivative * alongY.value * alongZ.value,
    hessianYY: alongX.value * alongY.secondDerivative * alongZ.value,
    hessianZZ: alongX.value * alongY.value * alongZ.secondDerivative,
    hessianXY: alongX.derivative * alongY.derivative * alongZ.value,
    hessianXZ: alongX.derivative * alongY.value * alongZ.derivative,
    hessianYZ: alongX.value * alongY.derivative * alongZ.derivative,
  };
}

/**
 * The type check catches a misspelt name but not an absent one. A quantity added to the sample
 * must be added here too, or the family total lacks it.
 */
const FIELD_QUANTITIES = [
  'field',
  'gradX',
  'gradY',
  'gradZ',
  'hessianXX',
  'hessianYY',
  'hessianZZ',
  'hessianXY',
  'hessianXZ',
  'hessianYZ',
] as const satisfies (keyof ModeFieldSample)[];

export function evaluatePermutationFamilyMode(point: ModeFieldPoint): FamilyFieldSample {
  const members = getPermutationFamily(point.u, point.v, point.w);
  // Different orderings are orthogonal over the cavity, so their mean squares add up; three
  // orderings need 1/√3 ≈ 0.577 to bring the sum back to one.
  const normalization = 1 / Math.sqrt(members.length);
  const samples = members.map(([u, v, w]) => evaluateSinglePermutationMode({ ...point, u, v, w }));
  // The cast holds only once the loop below has filled in the quantities.
  const total = { normalization, permutationCount: members.length } as FamilyFieldSample;
  for (const quantity of FIELD_QUANTITIES)
    total[quantity] = samples.reduce((sum, sample) => sum + sample[quantity], 0) * normalization;
  return total;
}
