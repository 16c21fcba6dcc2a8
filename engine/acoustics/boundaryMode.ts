import type { BoundaryMode } from '../contracts/featureProtocol';

export const BOUNDARY_MODES = Object.freeze({
  dirichlet: 'dirichlet',
  neumann: 'neumann',
} as const satisfies Record<BoundaryMode, BoundaryMode>);

/** How shaders know the walls. */
export const BOUNDARY_MODE_CODES = Object.freeze({ dirichlet: 0, neumann: 1 } as const);

/** Anything but exactly "dirichlet" means rigid walls. */
export function normalizeBoundaryMode(mode: unknown): BoundaryMode {
  return mode === BOUNDARY_MODES.dirichlet ? BOUNDARY_MODES.dirichlet : BOUNDARY_MODES.neumann;
}

export function getBoundaryModeCode(mode: unknown): number {
  return BOUNDARY_MODE_CODES[normalizeBoundaryMode(mode)];
}
