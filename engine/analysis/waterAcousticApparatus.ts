/*
 * Works out from a cavity's scale how strongly finite pressure steepens sound in water. The
 * pressure is settled first and decides everything: at zero the result is inactive, and the sizes
 * and material values are not even read. Otherwise the medium must be water, each value is taken
 * from the scale or the defaults and checked, and all are combined into a single time.
 */
import type { CavityAcousticScale } from '../acoustics/cavityDefaults';
import { CAVITY_ACOUSTIC_DEFAULTS } from '../acoustics/cavityDefaults';

const WATER_MEDIUM = 'water';

/**
 * Water driven at a finite pressure: how far its waves steepen on their way through the cavity. Without a declared
 * pressure it is inactive, and sound passes unchanged.
 */
type WaterAcousticApparatus =
  | {
      readonly active: true;
      readonly acousticMedium: string;
      readonly sideLengthMeters: number;
      readonly soundSpeedMetersPerSecond: number;
      readonly mediumDensityKgPerM3: number;
      readonly equationOfStateNonlinearityBA: number;
      readonly nonlinearCoefficientBeta: number;
      /**
       * The pressure that a sample of 1 stands for.
       */
      readonly incidentPeakPressurePascalAtFullScale: number;
      /**
       * Multiplied by a sample and by its slope per second, this gives the change that steepening
       * makes to the sample.
       */
      readonly propagationTimeScaleSeconds: number;
    }
  | {
      /**
       * Tells the two forms apart. The zeros below let sums with these fields come out as no
       * steepening.
       */
      readonly active: false;
      readonly acousticMedium: string;
      readonly incidentPeakPressurePascalAtFullScale: 0;
      readonly nonlinearCoefficientBeta: 0;
      readonly propagationTimeScaleSeconds: 0;
    };

/** The pressure of a full-scale sample as a scale declares it; a scale that doesn't mention it means none. */
export function resolveIncidentPeakPressurePascalAtFullScale(scale: Partial<CavityAcousticScale>): number {
  // A missing field means 0, but one that is present and undefined is not null or 0 and is refused
  // below.
  const pressure =
    'incidentPeakPressurePascalAtFullScale' in scale ? scale.incidentPeakPressurePascalAtFullScale : 0;
  if (pressure === null || pressure === 0) return 0;
  if (typeof pressure !== 'number' || !Number.isFinite(pressure) || pressure < 0)
    throw new TypeError(
      'Water acoustic apparatus incidentPeakPressurePascalAtFullScale must be positive, zero, or null',
    );
  return pressure;
}

export function resolveWaterAcousticNonlinearityApparatus(
  cavityAcousticScale?: Partial<CavityAcousticScale> | null,
): WaterAcousticApparatus {
  // No scale at all takes the defaults, pressure included, whereas an empty object declares no
  // pressure and gives inactive water.
  const scale = cavityAcousticScale ?? CAVITY_ACOUSTIC_DEFAULTS;
  const acousticMedium = 'acousticMedium' in scale ? String(scale.acousticMedium) : WATER_MEDIUM;
  const incidentPeakPressurePascalAtFullScale = resolveIncidentPeakPressurePascalAtFullScale(scale);
  // Decided before the medium is checked, so air without pressure is accepted as inactive, while
  // air with a pressure of 1 throws.
  if (incidentPeakPressurePascalAtFullScale === 0)
    return {
      active: false,
      acousticMedium,
      incidentPeakPressurePascalAtFullScale: 0,
      nonlinearCoefficientBeta: 0,
      propagationTimeScaleSeconds: 0,
    };
  if (acousticMedium !== WATER_MEDIUM)
    throw new TypeError(`Finite-amplitude acoustic drive supports water, received ${acousticMedium}`);

  const read = (
    field:
      | 'sideLengthMeters'
      | 'soundSpeedMetersPerSecond'
      | 'mediumDensityKgPerM3'
      | 'equationOfStateNonlinearityBA',
  ): number => {
    // Defaults stand in only for absent fields; one that is present but null, zero or not finite
    // throws under its own name.
    const value = field in scale ? scale[field] : CAVITY_ACOUSTIC_DEFAULTS[field];
    if (typeof value !== 'number' || !Number.isFinite(value) || value <= 0)
      throw new TypeError(`Water acoustic apparatus ${field} must be positive`);
    return value;
  };
  const sideLengthMeters = read('sideLengthMeters');
  const soundSpeedMetersPerSecond = read('soundSpeedMetersPerSecond');
  const mediumDensityKgPerM3 = read('mediumDensityKgPerM3');
  const equationOfStateNonlinearityBA = read('equationOfStateNonlinearityBA');
  // A value of 5, for example, gives 1 + 5 / 2 = 3.5. As the value must be positive, the
  // coefficient is above 1.
  const nonlinearCoefficientBeta = 1 + equationOfStateNonlinearityBA / 2;
  // The units of the time scale leave seconds: metres times pascals, divided by density times
  // speed cubed. It grows in proportion to cavity length and pressure, and doubling the sound
  // speed makes it eight times smaller.
  return {
    active: true,
    acousticMedium,
    sideLengthMeters,
    soundSpeedMetersPerSecond,
    mediumDensityKgPerM3,
    equationOfStateNonlinearityBA,
    nonlinearCoefficientBeta,
    incidentPeakPressurePascalAtFullScale,
    propagationTimeScaleSeconds:
      (nonlinearCoefficientBeta * sideLengthMeters * incidentPeakPressurePascalAtFullScale) /
      (mediumDensityKgPerM3 * soundSpeedMetersPerSecond ** 3),
  };
}
