/*
 * Checks the FFT plans against a plain summation and against their own way back. A plan owns its
 * real and imaginary arrays: a test fills them, executes the plan and reads the result from the
 * same arrays. The inverse has to return the signal at its original scale, with no division left
 * to the caller.
 */
import { expect, test } from 'vitest';
import { createFftPlan, createRealFftPlan, executeFft, executeRealFft } from '#engine';

/** Some signal without symmetry. */
const signal = (size: number, seed = 0) =>
  Float64Array.from({ length: size }, (_, index) => Math.sin(3.7 * index + seed) + Math.cos(index * index));

/** The transform by its definition. */
function transformPlainly(real: Float64Array, imaginary: Float64Array, direction: -1 | 1) {
  const { length } = real;
  return Array.from({ length }, (_, bin) => {
    let [sumReal, sumImaginary] = [0, 0];
    for (let index = 0; index < length; index++) {
      // Forward is -1: with 4 points, bin 1 and index 1 the angle is -π/2, so the factor is -i.
      const angle = (direction * 2 * Math.PI * bin * index) / length;
      sumReal += real[index]! * Math.cos(angle) - imaginary[index]! * Math.sin(angle);
      sumImaginary += real[index]! * Math.sin(angle) + imaginary[index]! * Math.cos(angle);
    }
    return [sumReal, sumImaginary] as const;
  });
}

test.each([2, 4, 8, 32, 128])('a complex transform of %i points, and back', (size) => {
  const plan = createFftPlan(size);
  plan.real.set(signal(size));
  plan.imaginary.set(signal(size, 1));
  // Has to be computed first, because executing the plan overwrites its input.
  const forward = transformPlainly(plan.real, plan.imaginary, -1);
  executeFft(plan);
  for (const [bin, [real, imaginary]] of forward.entries()) {
    expect(plan.real[bin]).toBeCloseTo(real, 10);
    expect(plan.imaginary[bin]).toBeCloseTo(imaginary, 10);
  }
  executeFft(plan, true);
  for (const [index, value] of signal(size).entries()) expect(plan.real[index]).toBeCloseTo(value, 12);
  for (const [index, value] of signal(size, 1).entries())
    expect(plan.imaginary[index]).toBeCloseTo(value, 12);
});

test.each([2, 4, 8, 64])('a real transform of %i points reads and writes no more than it must', (size) => {
  const plan = createRealFftPlan(size);
  plan.real.set(signal(size));
  // Values that would spoil the result if the forward transform read the imaginary input.
  plan.imaginary.fill(99);
  executeRealFft(plan);
  for (const [bin, [real, imaginary]] of transformPlainly(
    signal(size),
    new Float64Array(size),
    -1,
  ).entries()) {
    expect(plan.real[bin]).toBeCloseTo(real, 11);
    expect(plan.imaginary[bin]).toBeCloseTo(imaginary, 11);
  }
  // The mirrored half and the parts that can only be zero don't count on the way back.
  for (const bin of [0, size / 2]) plan.imaginary[bin] = 5;
  // With 8 points this overwrites bins 5 to 7, which mirror bins 3 to 1; with 2 points there are
  // none.
  for (let bin = size / 2 + 1; bin < size; bin++) plan.real[bin] = 7;
  executeRealFft(plan, true);
  for (const [index, value] of signal(size).entries()) expect(plan.real[index]).toBeCloseTo(value, 12);
  expect(plan.imaginary.every((value) => value === 0)).toBe(true);
});

test('refuses sizes that are no power of two', () => {
  // 1 is refused although it is a power of two: the smallest plan has 2 points.
  for (const size of [0, 1, 3, 6, 2.5, Number.NaN]) {
    expect(() => createFftPlan(size)).toThrow('FFT size must be a power of two');
    expect(() => createRealFftPlan(size)).toThrow('FFT size must be a power of two');
  }
});
