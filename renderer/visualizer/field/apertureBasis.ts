import {
  APERTURE_FINE_TAP_OFFSETS,
  APERTURE_TOPOLOGY_TAP_OFFSETS,
  CYMATIC_OBSERVER_REFERENCE,
  clamp,
} from '#engine';
import {
  FIELD_CACHE_HALF_EXTENT,
  FIELD_CACHE_RESOLUTION,
  FIELD_CACHE_VOXEL_SIZE,
  OCTANT_VOXELS,
} from './fieldCacheGrid';

/** A normalised Gaussian over taps that lie `spacing` apart. */
export function createApertureGaussianWeights(
  spacing: number,
  fwhm: number,
  offsets: readonly number[],
): { readonly weights: readonly number[] } {
  const deviation = fwhm / (2 * Math.sqrt(2 * Math.log(2)));
  const distance = Number.isFinite(spacing) ? Math.max(0, spacing) : 0;
  const raw = offsets.map((offset) => Math.exp(-((offset * distance) ** 2) / (2 * deviation ** 2)));
  const sum = raw.reduce((total, weight) => total + weight, 0);
  return Object.freeze({ weights: Object.freeze(raw.map((weight) => weight / sum)) });
}

/** Distance of a voxel's sixth-order central difference, nearest neighbour first; over 60 voxel sizes. */
const DIFFERENCE_WEIGHTS = [45, -9, 1] as const;

/**
 * Fills a table with the cosines of one axis as the two apertures see them: for each of the octant's voxels, and
 * in it for each frequency, (fine, topology, slope of fine, slope of topology). Voxels are blurred and
 * differentiated here, once, because both are linear and the field is made of these cosines.
 */
export function fillApertureCosineBasis(
  table: Float32Array,
  width: number,
  apertureRadius: number,
): Float32Array {
  if (!Number.isInteger(width) || width < 1 || table.length !== 4 * width * OCTANT_VOXELS) {
    throw new RangeError('cosine basis dimensions do not match the cache');
  }
  if (!(Number.isFinite(apertureRadius) && apertureRadius > 0)) {
    throw new RangeError('aperture radius must be finite and positive');
  }
  const { fineApertureFwhmWorld, topologyApertureFwhmWorld } = CYMATIC_OBSERVER_REFERENCE;
  const spacing = apertureRadius * FIELD_CACHE_VOXEL_SIZE;
  const apertures = [
    { offsets: APERTURE_FINE_TAP_OFFSETS, fwhm: fineApertureFwhmWorld },
    { offsets: APERTURE_TOPOLOGY_TAP_OFFSETS, fwhm: topologyApertureFwhmWorld },
  ].map(({ offsets, fwhm }) => ({
    offsets,
    weights: createApertureGaussianWeights(spacing, fwhm, offsets).weights,
  }));
  const last = FIELD_CACHE_RESOLUTION - 1;
  for (let frequency = 0; frequency < width; frequency++) {
    const cosines = Float64Array.from({ length: FIELD_CACHE_RESOLUTION }, (_, voxel) => {
      const place = (voxel + 0.5) * FIELD_CACHE_VOXEL_SIZE - FIELD_CACHE_HALF_EXTENT;
      return Math.cos(frequency * Math.PI * (place + 1));
    });
    apertures.forEach(({ offsets, weights }, aperture) => {
      const seen = Float64Array.from({ length: OCTANT_VOXELS }, (_, row) =>
        offsets.reduce(
          (sum, offset, tap) => sum + weights[tap]! * cosines[clamp(row + OCTANT_VOXELS + offset, 0, last)]!,
          0,
        ),
      );
      // Beyond the centre the octant mirrors itself, beyond the wall its last voxel repeats.
      const at = (row: number) => seen[Math.min(row < 0 ? -1 - row : row, OCTANT_VOXELS - 1)]!;
      for (let row = 0; row < OCTANT_VOXELS; row++) {
        const entry = 4 * (row * width + frequency) + aperture;
        const difference = DIFFERENCE_WEIGHTS.reduce<number>(
          (sum, weight, reach) => sum + weight * (at(row + reach + 1) - at(row - reach - 1)),
          0,
        );
        table[entry] = seen[row]!;
        table[entry + 2] = difference / (60 * FIELD_CACHE_VOXEL_SIZE);
      }
    });
  }
  return table;
}
