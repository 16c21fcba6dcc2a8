/*
 * Turns a possibly incomplete declaration of the apparatus into the quality factor of a mode.
 * Declared values pass through `readPositive`, which swaps an unusable one for its default, and
 * `resolveModalDampingApparatus` bundles the two that govern damping.
 * `computeLoadedModalQualityFactor` applies no defaults and throws on bad input, so a raw
 * declaration has to be resolved first.
 */
import type { CavityAcousticScale } from './cavityDefaults';
import { CAVITY_ACOUSTIC_DEFAULTS } from './cavityDefaults';

export const INTRINSIC_QUALITY_REFERENCE_HZ = 100;
export const MIN_MODAL_QUALITY_FACTOR = 0.5;
export const MAX_MODAL_QUALITY_FACTOR = 50000;

/** What takes energy out of the cavity: the water itself, less so at higher pitch, and a load of fixed linewidth. */
export interface ModalDampingApparatus {
  readonly modalIntrinsicQualityFactorAt100Hz: number;
  readonly modalLoadLinewidthHz: number;
}

/** An acoustic scale in which anything may be missing; older callers keep it one level down. */
export type PartialAcousticScale = Partial<CavityAcousticScale> & {
  readonly acousticScale?: Partial<CavityAcousticScale> | null;
};

export function readAcousticScale(
  value: PartialAcousticScale | null | undefined,
): PartialAcousticScale | null | undefined {
  const nested = value?.acousticScale;
  // The nested scale replaces the outer one whole: a field absent from it falls to the default,
  // not to the outer value.
  return typeof nested === 'object' && nested !== null ? nested : value;
}

/** A declared quantity, or its default where the declaration is not a positive number. */
export function readPositive(
  scale: PartialAcousticScale | null | undefined,
  field: keyof ModalDampingApparatus | 'sideLengthMeters' | 'soundSpeedMetersPerSecond',
): number {
  const value = scale?.[field];
  return isPositive(value) ? value : CAVITY_ACOUSTIC_DEFAULTS[field];
}

/**
 * Numeric strings, zero, NaN and infinities all fail, so a value that passes can serve as a
 * divisor or under a root.
 */
export function isPositive(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value) && value > 0;
}

export function resolveModalDampingApparatus(
  cavityAcousticScale?: PartialAcousticScale | null,
): ModalDampingApparatus {
  const scale = readAcousticScale(cavityAcousticScale);
  return {
    modalIntrinsicQualityFactorAt100Hz: readPositive(scale, 'modalIntrinsicQualityFactorAt100Hz'),
    modalLoadLinewidthHz: readPositive(scale, 'modalLoadLinewidthHz'),
  };
}

export function computeLoadedModalQualityFactor({
  naturalFrequencyHz,
  modalIntrinsicQualityFactorAt100Hz,
  modalLoadLinewidthHz,
}: ModalDampingApparatus & { readonly naturalFrequencyHz: number }): number {
  if (!isPositive(naturalFrequencyHz))
    throw new TypeError('Modal damping requires a positive natural frequency');
  if (!isPositive(modalIntrinsicQualityFactorAt100Hz))
    throw new TypeError('Modal damping requires the declared intrinsic quality factor');
  if (!isPositive(modalLoadLinewidthHz))
    throw new TypeError('Modal damping requires the declared load linewidth');
  // Equals the declared factor at 100 Hz and grows with the root of frequency, so 164 becomes 328
  // at 400 Hz.
  const intrinsic = Math.max(
    MIN_MODAL_QUALITY_FACTOR,
    modalIntrinsicQualityFactorAt100Hz * Math.sqrt(naturalFrequencyHz / INTRINSIC_QUALITY_REFERENCE_HZ),
  );
  const load = Math.max(MIN_MODAL_QUALITY_FACTOR, naturalFrequencyHz / modalLoadLinewidthHz);
  // Losses add, and a quality factor is an inverse loss, so the reciprocals are summed and the
  // stronger loss dominates.
  const loaded = 1 / (1 / intrinsic + 1 / load);
  // Flooring the two parts isn't enough: 16.4 and 0.5 combine to about 0.485, which this lifts
  // back to 0.5.
  return Math.min(MAX_MODAL_QUALITY_FACTOR, Math.max(MIN_MODAL_QUALITY_FACTOR, loaded));
}
