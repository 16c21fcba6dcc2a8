import { clamp01 } from '../numbers/clamp';

const SMALLEST_LENGTH = 1e-6;

/** The error function after Abramowitz and Stegun 7.1.26, right to 1.5e-7. */
export function approximateErf(x: number): number {
  const magnitude = Math.abs(x);
  const t = 1 / (1 + 0.3275911 * magnitude);
  const series =
    t * (0.254829592 + t * (-0.284496736 + t * (1.421413741 + t * (-1.453152027 + t * 1.061405429))));
  return Math.sign(x) * (1 - series * Math.exp(-magnitude * magnitude));
}
export { approximateErf as errorFunctionApproximation };

/**
 * The mean of a sheet's Gaussian profile, whose peak is 1, over an interval centred at a distance from the
 * sheet: what a ray sample of that width sees of it.
 */
export function averageSheetProfile({
  signedDistanceWorld,
  intervalWidthWorld,
  fwhmWorld,
}: {
  signedDistanceWorld: number;
  intervalWidthWorld: number;
  fwhmWorld: number;
}): number {
  const fwhm = Math.max(SMALLEST_LENGTH, fwhmWorld);
  const distance = Number.isFinite(signedDistanceWorld) ? signedDistanceWorld : Number.MAX_VALUE;
  const width = Number.isFinite(intervalWidthWorld) ? Math.max(0, intervalWidthWorld) : 0;
  if (width <= SMALLEST_LENGTH) return Math.exp(-4 * Math.LN2 * (distance / fwhm) ** 2);
  const scale = (2 * Math.sqrt(Math.LN2)) / fwhm;
  const inside =
    approximateErf((distance + width / 2) * scale) - approximateErf((distance - width / 2) * scale);
  return (clamp01(inside / 2) * fwhm) / (2 * Math.sqrt(Math.LN2 / Math.PI) * width);
}
export { averageSheetProfile as apertureSheetResponse };
