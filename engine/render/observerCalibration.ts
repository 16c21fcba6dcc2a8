import { table } from '../table';

/**
 * The fixed calibration of the cymatic observer, which follows the modal field over acoustic time and shows
 * it as a glowing sheet. Lengths are in world units of the scene; width ratios are multiples of the sheet's own.
 */
export const CYMATIC_OBSERVER_REFERENCE = table({
  fixedStepSeconds: 1 / 60,
  fineApertureFwhmWorld: 0.104,
  topologyApertureFwhmWorld: 0.104,
  fineResidualScaleWorld: 0.104,
  fineResidualDetailLimit: 0.25,
  geometryExposureSeconds: 0.4,
  radianceExposureSeconds: 0.05,
  sheetFwhmWorld: 0.085,
  spineWidthRatio: 0.18,
  continuitySpineWidthRatio: 0.05,
  coreWidthRatio: 0.52,
  sheathWidthRatio: 1.1,
  spineEnergyWeight: 96,
  coreEnergyWeight: 3.75,
  sheathEnergyWeight: 0.25,
  opticalReferenceEnergy: 1e-5,
  plasmaSpineContinuityAuthority: 0.32,
  plasmaDetailSpineHalfResponse: 0.09,
  plasmaDetailSpineLimit: 0.24,
});

export const CYMATIC_OBSERVER_GEOMETRY_EXPOSURE_LIMITS = table({ minimumSeconds: 0.05, maximumSeconds: 2 });

/** Offsets of the aperture's taps, in cells of the renderer's field cache. */
export const APERTURE_FINE_TAP_OFFSETS: readonly number[] = Object.freeze([-2, -1, 0, 1, 2]);
export const APERTURE_TOPOLOGY_TAP_OFFSETS: readonly number[] = Object.freeze([
  -6, -5, -4, -3, -2, -1, 0, 1, 2, 3, 4, 5, 6,
]);
