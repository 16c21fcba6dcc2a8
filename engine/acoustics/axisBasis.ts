import type { BoundaryMode } from '../contracts/featureProtocol';
import { BOUNDARY_MODES, normalizeBoundaryMode } from './boundaryMode';

/** With this amplitude an oscillating basis has a mean square of one over the cavity. */
export const UNIT_MEAN_SQUARE_OSCILLATORY_BASIS_SCALE = Math.SQRT2;

/** One axis of a standing wave at one place, with its derivatives along that axis. */
interface AxisBasisSample {
  readonly value: number;
  readonly derivative: number;
  readonly secondDerivative: number;
}

/** The phase of a wave along one axis; with scale π the walls lie at −1 and +1. */
export function centeredCavityArgument(index: number, coordinate: number, scale: number): number {
  return index * (coordinate * scale + Math.PI) * 0.5;
}

export function evaluateCenteredDirichletBasis(
  index: number,
  coordinate: number,
  scale: number,
): AxisBasisSample {
  const phase = centeredCavityArgument(index, coordinate, scale);
  const wavenumber = index * scale * 0.5;
  const amplitude = UNIT_MEAN_SQUARE_OSCILLATORY_BASIS_SCALE;
  return {
    value: Math.sin(phase) * amplitude,
    derivative: Math.cos(phase) * wavenumber * amplitude,
    secondDerivative: -Math.sin(phase) * wavenumber * wavenumber * amplitude,
  };
}

export function evaluateNeumannBasis(index: number, coordinate: number, scale: number): AxisBasisSample {
  const phase = centeredCavityArgument(index, coordinate, scale);
  const wavenumber = index * scale * 0.5;
  const amplitude = index === 0 ? 1 : UNIT_MEAN_SQUARE_OSCILLATORY_BASIS_SCALE;
  return {
    value: Math.cos(phase) * amplitude,
    derivative: -Math.sin(phase) * wavenumber * amplitude,
    secondDerivative: -Math.cos(phase) * wavenumber * wavenumber * amplitude,
  };
}

export function evaluateBoundaryBasis(
  index: number,
  coordinate: number,
  scale: number,
  normalizedBoundaryMode: BoundaryMode,
): AxisBasisSample {
  return normalizedBoundaryMode === BOUNDARY_MODES.dirichlet
    ? evaluateCenteredDirichletBasis(index, coordinate, scale)
    : evaluateNeumannBasis(index, coordinate, scale);
}

export function evaluateBoundaryAxisBasis({
  index,
  coordinate,
  scale = Math.PI,
  boundaryMode,
}: {
  readonly index: number;
  readonly coordinate: number;
  readonly scale?: number;
  readonly boundaryMode?: string | null;
}): AxisBasisSample {
  return evaluateBoundaryBasis(index, coordinate, scale, normalizeBoundaryMode(boundaryMode));
}
