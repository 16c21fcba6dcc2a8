import { clamp, clamp01 } from '../numbers/clamp';
import { CYMATIC_OBSERVER_GEOMETRY_EXPOSURE_LIMITS } from './observerCalibration';

/** Holds the pattern persistence that a user chose within what the observer can follow. */
export function clampGeometryExposureSeconds(value: number): number {
  if (!Number.isFinite(value)) throw new TypeError('geometryExposureSeconds must be a finite number');
  const { minimumSeconds, maximumSeconds } = CYMATIC_OBSERVER_GEOMETRY_EXPOSURE_LIMITS;
  return clamp(value, minimumSeconds, maximumSeconds);
}

/** How far the observer's state moves toward the current field in one step of `dt` seconds. */
export function exposureBlendWeight(dt: number, exposure: number): number {
  if (!Number.isFinite(dt) || !Number.isFinite(exposure) || dt <= 0 || exposure <= 0) return 0;
  return clamp01(1 - Math.exp(-dt / exposure));
}
