const SIZE = 4;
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
): number[] | null {
  const operator = [
    [fading - dampingI - dampingJ, -angularJ, -angularI, 0],
    [angularJ, fading - dampingI, 0, -angularI],
    [angularI, 0, fading - dampingJ, -angularJ],
    [0, angularI, angularJ, fading],
  ];
  const norm = infinityNorm(operator);
  // Gauss–Jordan: the right half becomes the inverse.
  const rows = operator.map((row, index) => [
    ...row,
    ...operator.map((_, place) => (place === index ? 1 : 0)),
  ]);
  for (let column = 0; column < SIZE; column++) {
    let pivot = column;
    for (let row = column + 1; row < SIZE; row++)
      if (Math.abs(rows[row]![column]!) > Math.abs(rows[pivot]![column]!)) pivot = row;
    const divisor = rows[pivot]![column]!;
    if (!(Math.abs(divisor) > norm * Number.EPSILON)) return null;
    const pivotRow = rows[pivot]!.map((element) => element / divisor);
    rows[pivot] = rows[column]!;
    rows[column] = pivotRow;
    for (let row = 0; row < SIZE; row++) {
      if (row === column) continue;
      const factor = rows[row]![column]!;
      rows[row] = rows[row]!.map((element, place) => element - factor * pivotRow[place]!);
    }
  }
  const inverse = rows.map((row) => row.slice(SIZE));
  return norm * infinityNorm(inverse) <= HIGHEST_CONDITION ? inverse.flat() : null;
}

function infinityNorm(matrix: readonly (readonly number[])[]): number {
  return Math.max(...matrix.map((row) => row.reduce((sum, element) => sum + Math.abs(element), 0)));
}
