import { table } from '../table';

/**
 * The cube of liquid whose standing waves the sound excites, in SI units. Its side is acoustic
 * and has nothing to do with how large the volume is drawn.
 */
export interface CavityAcousticScale {
  acousticMedium: string;
  sideLengthMeters: number;
  soundSpeedMetersPerSecond: number;
  mediumDensityKgPerM3: number;
  /** The parameter B/A of the medium's equation of state; the nonlinear coefficient is 1 + B/A ÷ 2. */
  equationOfStateNonlinearityBA: number;
  /** The peak pressure that a full-scale sample stands for; 0 or null makes the drive linear. */
  incidentPeakPressurePascalAtFullScale: number | null;
  modalIntrinsicQualityFactorAt100Hz: number;
  modalLoadLinewidthHz: number;
}

export const CAVITY_ACOUSTIC_DEFAULTS: Readonly<CavityAcousticScale & { acousticMedium: 'water' }> = table({
  acousticMedium: 'water',
  sideLengthMeters: 6.25,
  soundSpeedMetersPerSecond: 1480,
  mediumDensityKgPerM3: 998,
  equationOfStateNonlinearityBA: 5,
  incidentPeakPressurePascalAtFullScale: 100_000,
  modalIntrinsicQualityFactorAt100Hz: 164,
  modalLoadLinewidthHz: 7,
});
