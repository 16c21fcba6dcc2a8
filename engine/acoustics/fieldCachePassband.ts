import { clamp, clamp01 } from '../numbers/clamp';
import { BOUNDARY_MODES } from './boundaryMode';

// How much spatial detail the renderer's field cache carries: a cube of 128 cells a side around the cavity,
// stored as an atlas of 16 × 8 slices. Wavenumbers count in units of mode indices.

export const FIELD_CACHE_ATLAS_WIDTH = 2048;
export const FIELD_CACHE_ATLAS_HEIGHT = 1024;
export const FIELD_CACHE_HALF_EXTENT = 1.01 / (1 - 10 / 128);
export const FIELD_CACHE_CELL_SPACING = (2 * FIELD_CACHE_HALF_EXTENT) / 128;

/** The largest mode index whose half-wave spans eight cells. */
export const FIELD_CACHE_MAX_ACCURATE_MODAL_AXIS_ORDER = 2 / (8 * FIELD_CACHE_CELL_SPACING);

export const FIELD_CACHE_PASSBAND_REFERENCE_WAVENUMBER = 8;
export const FIELD_CACHE_PASSBAND_ROLLOFF_STANDARD_DEVIATION_NORMALIZED = 0.035;
export const BASIS_ANGULAR_WAVENUMBER_PER_INDEX = Math.PI * 0.5;
/** The visible edge, −12 dB. */
export const FIELD_CACHE_PASSBAND_MIN_TRANSFER_AMPLITUDE = 0.25;
/** The tail, −40 dB: what lies below never becomes a spatial mode. */
export const FIELD_CACHE_PASSBAND_TAIL_TRANSFER_AMPLITUDE = 0.01;

/** The regions of the cube that one pass of the field cache may hold. */
export const FIELD_CACHE_DOMAINS = Object.freeze({
  full: 'full',
  fundamentalXyz: 'fundamental-xyz',
  halfYz: 'half-yz',
  halfXy: 'half-xy',
} as const);
type FieldCacheDomain = (typeof FIELD_CACHE_DOMAINS)[keyof typeof FIELD_CACHE_DOMAINS];
export const FIELD_CACHE_DOMAIN_VALUES: readonly FieldCacheDomain[] = Object.freeze(
  Object.values(FIELD_CACHE_DOMAINS),
);

export function assertFieldCacheDomain(domain: unknown): asserts domain is FieldCacheDomain {
  if (!FIELD_CACHE_DOMAIN_VALUES.includes(domain as FieldCacheDomain))
    throw new TypeError(`field cache domain must be one of: ${FIELD_CACHE_DOMAIN_VALUES.join(', ')}`);
}

export function readFinite(value: unknown, fallback = 0): number {
  return typeof value === 'number' && Number.isFinite(value) ? value : fallback;
}

/** The roll-off's standard deviation in units of mode indices. */
const ROLLOFF =
  BASIS_ANGULAR_WAVENUMBER_PER_INDEX * FIELD_CACHE_PASSBAND_ROLLOFF_STANDARD_DEVIATION_NORMALIZED;

/** With what share of its amplitude a mode of this wavenumber comes through the cache. */
export function deriveModalFieldCacheTransferAmplitude(spatialWavenumber: number): number {
  const wavenumber = readFinite(spatialWavenumber);
  if (!(wavenumber > FIELD_CACHE_PASSBAND_REFERENCE_WAVENUMBER)) return 1;
  const excess = Math.max(0, wavenumber ** 2 - FIELD_CACHE_PASSBAND_REFERENCE_WAVENUMBER ** 2);
  return clamp01(Math.exp(-0.5 * ROLLOFF ** 2 * excess));
}

function clampTransferAmplitude(amplitude: number | undefined): number {
  return clamp(readFinite(amplitude, FIELD_CACHE_PASSBAND_MIN_TRANSFER_AMPLITUDE), Number.EPSILON, 1);
}

/** The highest wavenumber that still comes through with this amplitude. */
export function deriveFieldCachePassbandMaxResolvedWavenumber(
  minTransferAmplitude = FIELD_CACHE_PASSBAND_MIN_TRANSFER_AMPLITUDE,
): number {
  const excess = (-2 * Math.log(clampTransferAmplitude(minTransferAmplitude))) / ROLLOFF ** 2;
  return Math.sqrt(FIELD_CACHE_PASSBAND_REFERENCE_WAVENUMBER ** 2 + excess);
}

/** The cache's passband as it sounds in one cavity. */
interface CavityModalFieldCacheBandwidth {
  readonly frequencyScaleHz: number;
  readonly minimumModeWavenumber: number;
  readonly minimumModeFrequencyHz: number;
  readonly visibleMaxWavenumber: number;
  readonly visibleMaxFrequencyHz: number;
  readonly tailMaxWavenumber: number;
  readonly tailMaxFrequencyHz: number;
  readonly visibleTransferAmplitude: number;
  readonly tailTransferAmplitude: number;
}

export function deriveCavityModalFieldCacheBandwidth({
  sideLengthMeters,
  soundSpeedMetersPerSecond,
  boundaryMode = BOUNDARY_MODES.neumann,
  visibleTransferAmplitude = FIELD_CACHE_PASSBAND_MIN_TRANSFER_AMPLITUDE,
  tailTransferAmplitude = FIELD_CACHE_PASSBAND_TAIL_TRANSFER_AMPLITUDE,
}: {
  readonly sideLengthMeters?: number;
  readonly soundSpeedMetersPerSecond?: number;
  readonly boundaryMode?: string;
  readonly visibleTransferAmplitude?: number;
  readonly tailTransferAmplitude?: number;
}): CavityModalFieldCacheBandwidth {
  const sideLength = readFinite(sideLengthMeters);
  const soundSpeed = readFinite(soundSpeedMetersPerSecond);
  const frequencyScaleHz = sideLength > 0 && soundSpeed > 0 ? soundSpeed / (2 * sideLength) : 0;
  // The lowest modes a centred source can drive are (1, 1, 1) and (0, 0, 2).
  const minimumModeWavenumber = boundaryMode === BOUNDARY_MODES.dirichlet ? Math.sqrt(3) : 2;
  const visibleMaxWavenumber = deriveFieldCachePassbandMaxResolvedWavenumber(visibleTransferAmplitude);
  const tailMaxWavenumber = deriveFieldCachePassbandMaxResolvedWavenumber(tailTransferAmplitude);
  return {
    frequencyScaleHz,
    minimumModeWavenumber,
    minimumModeFrequencyHz: frequencyScaleHz * minimumModeWavenumber,
    visibleMaxWavenumber,
    visibleMaxFrequencyHz: frequencyScaleHz * visibleMaxWavenumber,
    tailMaxWavenumber,
    tailMaxFrequencyHz: frequencyScaleHz * tailMaxWavenumber,
    visibleTransferAmplitude: clampTransferAmplitude(visibleTransferAmplitude),
    tailTransferAmplitude: clampTransferAmplitude(tailTransferAmplitude),
  };
}

export function isModalFamilyResolvedByFieldCache({
  u,
  v,
  w,
}: {
  readonly u?: number;
  readonly v?: number;
  readonly w?: number;
} = {}): boolean {
  return [u, v, w].every(
    (index) =>
      Math.abs(readFinite(index, Number.POSITIVE_INFINITY)) <= FIELD_CACHE_MAX_ACCURATE_MODAL_AXIS_ORDER,
  );
}
