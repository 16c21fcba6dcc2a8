import { CAVITY_ACOUSTIC_DEFAULTS } from './cavityDefaults';

/** A particle adrift in the cavity's medium: its response to sound is what makes the radiation field visible. */
interface RadiationTracerProperties {
  readonly mediumDensityKgPerM3: number;
  readonly mediumSoundSpeedMetersPerSecond: number;
  readonly particleDensityKgPerM3: number;
  readonly particleAdiabaticBulkModulusPascal: number;
}

/** A grain of alpha quartz in water. */
export const RADIATION_TRACER_PROPERTIES: RadiationTracerProperties = Object.freeze({
  mediumDensityKgPerM3: CAVITY_ACOUSTIC_DEFAULTS.mediumDensityKgPerM3,
  mediumSoundSpeedMetersPerSecond: CAVITY_ACOUSTIC_DEFAULTS.soundSpeedMetersPerSecond,
  particleDensityKgPerM3: 2648,
  particleAdiabaticBulkModulusPascal: 3.78e10,
});

/** The Gor'kov factors: how much a particle's compressibility and density differ from the medium's. */
export function computeGorkovContrastFactors({
  mediumDensityKgPerM3,
  mediumSoundSpeedMetersPerSecond,
  particleDensityKgPerM3,
  particleAdiabaticBulkModulusPascal,
}: RadiationTracerProperties = RADIATION_TRACER_PROPERTIES): {
  readonly monopole: number;
  readonly dipole: number;
} {
  const compressibilityRatio =
    (mediumDensityKgPerM3 * mediumSoundSpeedMetersPerSecond ** 2) / particleAdiabaticBulkModulusPascal;
  const densityRatio = particleDensityKgPerM3 / mediumDensityKgPerM3;
  return { monopole: 1 - compressibilityRatio, dipole: (2 * (densityRatio - 1)) / (2 * densityRatio + 1) };
}

export const TRACER_CONTRAST = Object.freeze(computeGorkovContrastFactors());

/** How pressure energy draws the tracer, and motion energy drives it away. */
export const TRACER_ENERGY_WEIGHTS = Object.freeze({
  pressureEnergyWeight: TRACER_CONTRAST.monopole / 3,
  velocityEnergyWeight: TRACER_CONTRAST.dipole / 2,
  semantic: 'gorkov-normalized-alpha-quartz-tracer-in-water',
  ready: true,
} as const);
