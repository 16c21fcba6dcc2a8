const SIZE = 4;
const WIDTH = 2 * SIZE;
/** Beyond this, what the inverse reconstructs is too rough to be a matrix of moments. */
const HIGHEST_CONDITION = 1e5;

/**
 * Inverts the operator that ties the fading second moments (PᵢPⱼ, PᵢRⱼ, RᵢPⱼ, RᵢRⱼ) of two shells to their present
 * state and their input. Row-major; null where it can't be inverted well.
 */
export function pairInverse(
  angularI: number,
  dampingI: number,
  angularJ: number,
  dampingJ: number,
  fading: number,
): Float64Array | null {
  // Gauss–Jordan elimination of [operator | identity]: the right half becomes the inverse.
  // biome-ignore format: a matrix is read as one
  const rows = Float64Array.of(
    fading - dampingI - dampingJ, -angularJ, -angularI, 0, 1, 0, 0, 0,
    angularJ, fading - dampingI, 0, -angularI, 0, 1, 0, 0,
    angularI, 0, fading - dampingJ, -angularJ, 0, 0, 1, 0,
    0, angularI, angularJ, fading, 0, 0, 0, 1,
  );
  const norm = infinityNorm(rows, 0);
  for (let column = 0; column < SIZE; column++) {
    let pivot = column;
    for (let row = column + 1; row < SIZE; row++)
      if (Math.abs(rows[row * WIDTH + column]!) > Math.abs(rows[pivot * WIDTH + column]!)) pivot = row;
    const divisor = rows[pivot * WIDTH + column]!;
    if (!(Math.abs(divisor) > norm * Number.EPSILON)) return null;
    for (let place = 0; place < WIDTH; place++) {
      const element = rows[pivot * WIDTH + place]! / divisor;
      rows[pivot * WIDTH + place] = rows[column * WIDTH + place]!;
      rows[column * WIDTH + place] = element;
    }
    for (let row = 0; row < SIZE; row++) {
      if (row === column) continue;
      const factor = rows[row * WIDTH + column]!;
      for (let place = 0; place < WIDTH; place++)
        rows[row * WIDTH + place]! -= factor * rows[column * WIDTH + place]!;
    }
  }
  if (!(norm * infinityNorm(rows, SIZE) <= HIGHEST_CONDITION)) return null;
  const inverse = new Float64Array(SIZE * SIZE);
  for (let row = 0; row < SIZE; row++)
    for (let column = 0; column < SIZE; column++)
      inverse[row * SIZE + column] = rows[row * WIDTH + SIZE + column]!;
  return inverse;
}

/** The norm of the half of the rows that begins at `from`. */
function infinityNorm(rows: Float64Array, from: number): number {
  let norm = 0;
  for (let row = 0; row < SIZE; row++) {
    let sum = 0;
    for (let place = from; place < from + SIZE; place++) sum += Math.abs(rows[row * WIDTH + place]!);
    norm = Math.max(norm, sum);
  }
  return norm;
}
