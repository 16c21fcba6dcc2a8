/** The fixed calibration of the plasma. Every layer takes light alike; how much it gives is its own. */
export const PLASMA_CALIBRATION = Object.freeze({
  plasmaExtinctionCoefficient: 0.6,
  plasmaEmissionCoefficient: 0.1125,
  continuitySpineEmission: 130,
  detailSpineEmission: 25,
  coreEmission: 0.12,
  sheathEmission: 0.002,
  plasmaRadianceGain: Math.SQRT2,
  /** How a sheet shines that is seen from the front, and how much more where a ray grazes it. */
  baseResponse: 0.32,
  maximumTangentResponse: 0.75,
  coreWhitening: 0.02,
  accentCoefficient: 0.2,
  plasmaContinuitySpineRadiancePerExtinctionLimit: 24,
  plasmaDetailSpineRadiancePerExtinctionLimit: 3,
});
