import type { BoundaryMode } from '../contracts/featureProtocol';
import { BOUNDARY_MODES } from './boundaryMode';
import { CAVITY_ACOUSTIC_DEFAULTS } from './cavityDefaults';

export const SOUND_SPEED_WATER = CAVITY_ACOUSTIC_DEFAULTS.soundSpeedMetersPerSecond;
export const MIN_CAVITY_INDEX = 1;
export const MIN_CAVITY_MAGNITUDE = Math.sqrt(3);
export const MIN_NEUMANN_MAGNITUDE = 1;

/** The cube of water whose standing modes are asked for. */
export interface CavityOptions {
  readonly sideLengthMeters: number;
  readonly soundSpeedMetersPerSecond: number;
  readonly boundaryMode: BoundaryMode;
  readonly legacyNumericSideLength: boolean;
}

interface CavityScaleFields {
  readonly sideLengthMeters?: number | null;
  readonly soundSpeedMetersPerSecond?: number | null;
}

/** A cavity as callers describe it: a bare side length in metres, or a record, its scale perhaps one level down. */
export type SideLengthOrOptions =
  | number
  | (CavityScaleFields & {
      readonly acousticScale?: CavityScaleFields | null;
      readonly boundaryMode?: string | null;
    });

/** A bare side length keeps its old meaning, a cavity with pressure-release walls; records mean rigid ones. */
export function normalizeCavityOptions(sideLengthOrOptions: SideLengthOrOptions): CavityOptions {
  const isLegacy = typeof sideLengthOrOptions === 'number';
  const record = isLegacy ? { sideLengthMeters: sideLengthOrOptions } : (sideLengthOrOptions ?? {});
  const nested = 'acousticScale' in record ? record.acousticScale : undefined;
  const scale: CavityScaleFields = typeof nested === 'object' && nested !== null ? nested : record;
  const boundaryMode = 'boundaryMode' in record ? record.boundaryMode : undefined;
  return {
    sideLengthMeters: Number(scale.sideLengthMeters ?? 0),
    soundSpeedMetersPerSecond: Number(scale.soundSpeedMetersPerSecond ?? SOUND_SPEED_WATER),
    boundaryMode:
      boundaryMode === BOUNDARY_MODES.neumann || boundaryMode === BOUNDARY_MODES.dirichlet
        ? boundaryMode
        : isLegacy
          ? BOUNDARY_MODES.dirichlet
          : BOUNDARY_MODES.neumann,
    legacyNumericSideLength: isLegacy,
  };
}

export function isValidCavityOptions(options: CavityOptions): boolean {
  const { sideLengthMeters, soundSpeedMetersPerSecond } = options;
  return [sideLengthMeters, soundSpeedMetersPerSecond].every((value) => Number.isFinite(value) && value > 0);
}

/** The magnitude |(u, v, w)| of a mode that would sound at this pitch. */
export function getTargetMagnitude(pitch: number, options: CavityOptions): number {
  return (2 * pitch * options.sideLengthMeters) / options.soundSpeedMetersPerSecond;
}

export function getFrequencyForMagnitude(magnitude: number, options: CavityOptions): number {
  return (options.soundSpeedMetersPerSecond * 0.5 * magnitude) / options.sideLengthMeters;
}

export function getMinimumMagnitudeForBoundary(boundaryMode: string): number {
  return boundaryMode === BOUNDARY_MODES.neumann ? MIN_NEUMANN_MAGNITUDE : MIN_CAVITY_MAGNITUDE;
}

export function getMinimumIndexForBoundary(boundaryMode: string): number {
  return boundaryMode === BOUNDARY_MODES.neumann ? 0 : MIN_CAVITY_INDEX;
}

/**
 * The length of an index triple. Not `Math.hypot`: its scaling would give permutations and other triples of
 * one eigenvalue different last bits, and modes of one shell must tie exactly.
 */
export function getModeMagnitude(u: number, v: number, w: number): number {
  return Math.sqrt(u * u + v * v + w * w);
}

export function hasValidModeIndices(u: number, v: number, w: number, boundaryMode: string): boolean {
  if (!Number.isFinite(u) || !Number.isFinite(v) || !Number.isFinite(w)) return false;
  const lowest = Math.min(u, v, w);
  // The constant mode (0, 0, 0) doesn't sound.
  return boundaryMode === BOUNDARY_MODES.neumann ? lowest >= 0 && u + v + w > 0 : lowest >= MIN_CAVITY_INDEX;
}

export function getCavityModeFrequency(
  u: number,
  v: number,
  w: number,
  sideLengthOrOptions: SideLengthOrOptions,
): number {
  const options = normalizeCavityOptions(sideLengthOrOptions);
  if (!isValidCavityOptions(options) || !hasValidModeIndices(u, v, w, options.boundaryMode)) return 0;
  return getFrequencyForMagnitude(getModeMagnitude(u, v, w), options);
}
