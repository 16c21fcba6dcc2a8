export const CAVITY_GEOMETRIES = Object.freeze({ rectangular: 'rectangular', spherical: 'spherical' });
export type CavityGeometry = (typeof CAVITY_GEOMETRIES)[keyof typeof CAVITY_GEOMETRIES];

export const DEFAULT_REQUESTED_CAVITY_GEOMETRY: CavityGeometry = CAVITY_GEOMETRIES.rectangular;
export const DEFAULT_EFFECTIVE_CAVITY_GEOMETRY: CavityGeometry = CAVITY_GEOMETRIES.rectangular;

export function normalizeCavityGeometry(value: unknown): CavityGeometry {
  return value === CAVITY_GEOMETRIES.spherical ? value : DEFAULT_REQUESTED_CAVITY_GEOMETRY;
}

/** The geometry that is solved: the modal solver has a rectangular basis only, whatever diagnostics ask for. */
export function resolveEffectiveCavityGeometry(_requested?: CavityGeometry): CavityGeometry {
  return DEFAULT_EFFECTIVE_CAVITY_GEOMETRY;
}
