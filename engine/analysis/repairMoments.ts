import { symmetricPositiveSemidefinite } from '../contracts/momentMatrix';

/** Below this even the loudest moment is nothing but the rounding of a sound long gone. */
const NEGLIGIBLE_MOMENT = 1e-280;

/**
 * Turns a matrix that rounding has pushed out of the semidefinite cone back into moments that some sound could
 * have. It happens where almost nothing moves: after long silence, under a constant input, far below the lowest
 * shell. A sound matrix stays as it is, to the last bit.
 */
export function repairMoments(moments: Float64Array, count: number): void {
  if (symmetricPositiveSemidefinite(moments, count)) return;
  let largest = 0;
  for (let shell = 0; shell < count; shell++) {
    const diagonal = shell * (count + 1);
    largest = Math.max(largest, Math.abs(moments[diagonal]!));
    moments[diagonal] = Math.max(0, moments[diagonal]!);
  }
  if (largest < NEGLIGIBLE_MOMENT) {
    moments.fill(0);
    return;
  }
  const original = moments.slice();
  for (let exponent = -7; exponent <= 0; exponent++) {
    const kept = 1 - 10 ** exponent;
    for (let index = 0; index < moments.length; index++)
      if (index % (count + 1) !== 0) moments[index] = original[index]! * kept;
    if (symmetricPositiveSemidefinite(moments, count)) return;
  }
}
