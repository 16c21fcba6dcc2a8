const TOLERANCE = 1e-8;

// Two matrices come with every observation: the working copy is kept between calls.
let scratch = { work: new Float64Array(0), pivotColumn: new Float64Array(0) };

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

  if (scratch.pivotColumn.length < count)
    scratch = { work: new Float64Array(count * count), pivotColumn: new Float64Array(count) };
  const { work, pivotColumn } = scratch;
  // Only the lower triangle is kept: the rest mirrors it.
  for (let row = 0; row < count; row++)
    for (let column = 0; column <= row; column++)
      work[row * count + column] = matrix[row * count + column]! / scale;

  // Gaussian elimination with diagonal pivots.
  for (let step = 0; step < count; step++) {
    let pivot = step;
    for (let row = step + 1; row < count; row++)
      if (work[row * count + row]! > work[pivot * count + pivot]!) pivot = row;
    if (pivot !== step) swapRowsAndColumns(work, count, step, pivot);

    const diagonal = work[step * count + step]!;
    // Written so that a diagonal which overflowed into "not a number" fails too.
    if (!(diagonal >= -TOLERANCE)) return false;
    if (diagonal <= TOLERANCE) return isNegligible(work, count, step);
    for (let row = step + 1; row < count; row++) pivotColumn[row] = work[row * count + step]!;
    // Two rows at a time share what they read of the pivot's column. Writing past a row's diagonal does no harm,
    // and an odd row at the end is its own partner, with nothing to subtract.
    for (let row = step + 1; row < count; row += 2) {
      const partner = Math.min(row + 1, count - 1);
      const factor = pivotColumn[row]! / diagonal;
      const partnerFactor = partner === row ? 0 : pivotColumn[partner]! / diagonal;
      const start = row * count;
      const partnerStart = partner * count;
      for (let column = step + 1; column <= partner; column++) {
        const element = pivotColumn[column]!;
        work[start + column]! -= factor * element;
        work[partnerStart + column]! -= partnerFactor * element;
      }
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
