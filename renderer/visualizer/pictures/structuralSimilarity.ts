/** Windows of this many pixels a side are compared, each half a window from the next. */
const WINDOW = 8;
/** Windows darker than this in both pictures are left out: empty ground is alike in all. */
const DARKEST_SUM = 64;
const MEAN_GUARD = (0.01 * 255) ** 2;
const VARIANCE_GUARD = (0.03 * 255) ** 2;

function readLuminance(pixels: ArrayLike<number>): Float64Array {
  return Float64Array.from(
    { length: pixels.length / 4 },
    (_, at) => 0.2126 * pixels[4 * at]! + 0.7152 * pixels[4 * at + 1]! + 0.0722 * pixels[4 * at + 2]!,
  );
}

/**
 * How alike people find two pictures (SSIM): 1 for equal ones, lower the more their edges and shapes differ. Both
 * hold four bytes to a pixel, in rows of `width`.
 */
export function compareStructure(one: ArrayLike<number>, other: ArrayLike<number>, width: number): number {
  const [a, b] = [readLuminance(one), readLuminance(other)];
  const height = a.length / width;
  let [total, windows] = [0, 0];
  for (let top = 0; top + WINDOW <= height; top += WINDOW / 2) {
    for (let left = 0; left + WINDOW <= width; left += WINDOW / 2) {
      let [sumA, sumB, squaresA, squaresB, products] = [0, 0, 0, 0, 0];
      for (let pixel = 0; pixel < WINDOW ** 2; pixel++) {
        const at = (top + Math.floor(pixel / WINDOW)) * width + left + (pixel % WINDOW);
        const [lightA, lightB] = [a[at]!, b[at]!];
        sumA += lightA;
        sumB += lightB;
        squaresA += lightA * lightA;
        squaresB += lightB * lightB;
        products += lightA * lightB;
      }
      if (sumA + sumB < DARKEST_SUM) continue;
      const [meanA, meanB] = [sumA / WINDOW ** 2, sumB / WINDOW ** 2];
      const variances = (squaresA + squaresB) / WINDOW ** 2 - meanA ** 2 - meanB ** 2;
      const covariance = products / WINDOW ** 2 - meanA * meanB;
      total +=
        ((2 * meanA * meanB + MEAN_GUARD) * (2 * covariance + VARIANCE_GUARD)) /
        ((meanA ** 2 + meanB ** 2 + MEAN_GUARD) * (variances + VARIANCE_GUARD));
      windows++;
    }
  }
  return total / windows;
}
