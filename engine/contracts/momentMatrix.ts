const TOLERANCE = 1e-8;

/**
 * Whether a row-major matrix can be a matrix of second moments: exactly symmetric, and positive semidefinite
 * as measured against its own largest diagonal element, so that loud and quiet sound get the same answer.
 */
export function symmetricPositiveSemidefinite(matrix: Float64Array, count: number): boolean {
  let scale = 0;
  for (let row = 0; row < count; row++) {
    scale = Math.max(scale, Math.abs(matrix[row * count + row]!));
    for (let column = 0; column < row; column++)
      if (matrix[row * count + column] !== matrix[column * count + row]) return false;
  }
  if (scale === 0) return matrix.every((element) => element === 0);

  // Gaussian elimination with diagonal pivots. Only the lower triangle is kept: the rest mirrors it.
  const work = new Float64Array(count * count);
  for (let row = 0; row < count; row++)
    for (let column = 0; column <= row; column++)
      work[row * count + column] = matrix[row * count + column]! / scale;

  for (let step = 0; step < count; step++) {
    let pivot = step;
    for (let row = step + 1; row < count; row++)
      if (work[row * count + row]! > work[pivot * count + pivot]!) pivot = row;
    if (pivot !== step) swapRowsAndColumns(work, count, step, pivot);

    const diagonal = work[step * count + step]!;
    // Written so that a diagonal which overflowed into "not a number" fails too.
    if (!(diagonal >= -TOLERANCE)) return false;
    if (diagonal <= TOLERANCE) return isNegligible(work, count, step);
    for (let row = step + 1; row < count; row++) {
      const factor = work[row * count + step]!;
      if (factor === 0) continue;
      for (let column = step + 1; column <= row; column++)
        work[row * count + column]! -= (factor * work[column * count + step]!) / diagonal;
    }
  }
  return true;
}

function isNegligible(work: Float64Array, count: number, from: number): boolean {
  for (let row = from; row < count; row++)
    for (let column = from; column <= row; column++)
      if (!(Math.abs(work[row * count + column]!) <= TOLERANCE)) return false;
  return true;
}

function swapRowsAndColumns(work: Float64Array, count: number, low: number, high: number): void {
  const swap = (first: number, second: number) => {
    const kept = work[first]!;
    work[first] = work[second]!;
    work[second] = kept;
  };
  swap(low * count + low, high * count + high);
  // Columns before `low` are never read again.
  for (let index = low + 1; index < high; index++) swap(index * count + low, high * count + index);
  for (let index = high + 1; index < count; index++) swap(index * count + low, index * count + high);
}
