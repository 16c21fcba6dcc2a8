/**
 * A complex transform of one size, with its tables and the arrays it works in. Write a signal into `real` and
 * `imaginary`, execute the plan, and read the result from the same places.
 */
interface FftPlan {
  readonly size: number;
  readonly bitReversal: Uint32Array;
  readonly cosine: Float64Array;
  readonly sine: Float64Array;
  readonly real: Float64Array;
  readonly imaginary: Float64Array;
}

/** A transform of real signals at half the price: neighbouring samples travel as one complex number. */
interface RealFftPlan {
  readonly size: number;
  readonly packed: FftPlan | null;
  readonly cosine: Float64Array;
  readonly sine: Float64Array;
  readonly real: Float64Array;
  readonly imaginary: Float64Array;
}

function assertPowerOfTwo(size: number): void {
  if (!Number.isInteger(size) || size < 2 || !Number.isInteger(Math.log2(size)))
    throw new RangeError('FFT size must be a power of two');
}

function circle(size: number, coordinate: (angle: number) => number): Float64Array {
  return Float64Array.from({ length: size / 2 }, (_, index) => coordinate((2 * Math.PI * index) / size));
}

export function createFftPlan(size: number): FftPlan {
  assertPowerOfTwo(size);
  const bitReversal = new Uint32Array(size);
  for (let index = 1; index < size; index++)
    bitReversal[index] = (bitReversal[index >> 1]! >> 1) | (index & 1 ? size >> 1 : 0);
  return {
    size,
    bitReversal,
    cosine: circle(size, Math.cos),
    sine: circle(size, Math.sin),
    real: new Float64Array(size),
    imaginary: new Float64Array(size),
  };
}

/** Transforms in place, in natural order: forward unscaled, inverse divided by the size. */
export function executeFft(plan: FftPlan, inverse = false): void {
  const { size, bitReversal, real, imaginary } = plan;
  for (let index = 0; index < size; index++) {
    const partner = bitReversal[index]!;
    if (index >= partner) continue;
    const keptReal = real[index]!;
    const keptImaginary = imaginary[index]!;
    real[index] = real[partner]!;
    imaginary[index] = imaginary[partner]!;
    real[partner] = keptReal;
    imaginary[partner] = keptImaginary;
  }
  transformPermuted(plan, inverse);
}

/**
 * Transforms what already stands in bit-reversed order. Radix 2, decimation in time, two stages at once: each
 * number is then read and written half as often.
 */
function transformPermuted(plan: FftPlan, inverse: boolean): void {
  const { size, real, imaginary } = plan;
  const direction = inverse ? 1 : -1;
  let quarter = 1;
  if (Math.log2(size) % 2 === 1) {
    transformPairs(real, size);
    transformPairs(imaginary, size);
    quarter = 2;
  }
  for (; 4 * quarter <= size; quarter *= 4) transformTwoStages(plan, quarter, direction);

  if (!inverse) return;
  const scale = 1 / size;
  for (let index = 0; index < size; index++) {
    real[index]! *= scale;
    imaginary[index]! *= scale;
  }
}

/** The first stage by itself, where the number of stages is odd. */
function transformPairs(part: Float64Array, size: number): void {
  for (let index = 0; index < size; index += 2) {
    const first = part[index]!;
    const second = part[index + 1]!;
    part[index] = first + second;
    part[index + 1] = first - second;
  }
}

/** Joins four neighbouring transforms of `quarter` points each into one. */
function transformTwoStages(
  { size, cosine, sine, real, imaginary }: FftPlan,
  quarter: number,
  direction: number,
): void {
  const stride = size / (4 * quarter);
  for (let group = 0; group < size; group += 4 * quarter) {
    for (let offset = 0; offset < quarter; offset++) {
      const i0 = group + offset;
      const i1 = i0 + quarter;
      const i2 = i1 + quarter;
      const i3 = i2 + quarter;
      // The first stage turns by twice the angle of the second.
      const c = cosine[offset * stride]!;
      const s = direction * sine[offset * stride]!;
      const cc = cosine[2 * offset * stride]!;
      const ss = direction * sine[2 * offset * stride]!;
      const r0 = real[i0]!;
      const m0 = imaginary[i0]!;
      const r2 = real[i2]!;
      const m2 = imaginary[i2]!;
      const turnedR1 = cc * real[i1]! - ss * imaginary[i1]!;
      const turnedM1 = cc * imaginary[i1]! + ss * real[i1]!;
      const turnedR3 = cc * real[i3]! - ss * imaginary[i3]!;
      const turnedM3 = cc * imaginary[i3]! + ss * real[i3]!;
      const evenR = r0 + turnedR1;
      const evenM = m0 + turnedM1;
      const evenDifferenceR = r0 - turnedR1;
      const evenDifferenceM = m0 - turnedM1;
      const oddR = r2 + turnedR3;
      const oddM = m2 + turnedM3;
      const oddDifferenceR = r2 - turnedR3;
      const oddDifferenceM = m2 - turnedM3;
      const turnedOddR = c * oddR - s * oddM;
      const turnedOddM = c * oddM + s * oddR;
      // A quarter turn more, which swaps the parts.
      const crossedR = -direction * (c * oddDifferenceM + s * oddDifferenceR);
      const crossedM = direction * (c * oddDifferenceR - s * oddDifferenceM);
      real[i0] = evenR + turnedOddR;
      imaginary[i0] = evenM + turnedOddM;
      real[i1] = evenDifferenceR + crossedR;
      imaginary[i1] = evenDifferenceM + crossedM;
      real[i2] = evenR - turnedOddR;
      imaginary[i2] = evenM - turnedOddM;
      real[i3] = evenDifferenceR - crossedR;
      imaginary[i3] = evenDifferenceM - crossedM;
    }
  }
}

export function createRealFftPlan(size: number): RealFftPlan {
  assertPowerOfTwo(size);
  return {
    size,
    packed: size > 2 ? createFftPlan(size / 2) : null,
    cosine: circle(size, Math.cos),
    sine: circle(size, Math.sin),
    real: new Float64Array(size),
    imaginary: new Float64Array(size),
  };
}

/**
 * Forward: the signal in `real` becomes its whole unscaled spectrum. Inverse: the spectrum's bins 0 to N / 2
 * become the signal in `real`; whatever stands in the other bins is taken as their mirror.
 */
export function executeRealFft(plan: RealFftPlan, inverse = false): void {
  const { packed, real, imaginary } = plan;
  if (!packed) {
    const scale = inverse ? 0.5 : 1;
    const first = real[0]!;
    const second = real[1]!;
    real[0] = (first + second) * scale;
    real[1] = (first - second) * scale;
    imaginary.fill(0);
  } else if (inverse) transformFromSpectrum(plan, packed);
  else transformToSpectrum(plan, packed);
}

function transformToSpectrum({ size, cosine, sine, real, imaginary }: RealFftPlan, packed: FftPlan): void {
  const half = size / 2;
  const { real: packedReal, imaginary: packedImaginary, bitReversal } = packed;
  for (let index = 0; index < half; index++) {
    const place = bitReversal[index]!;
    packedReal[place] = real[2 * index]!;
    packedImaginary[place] = real[2 * index + 1]!;
  }
  transformPermuted(packed, false);
  real[0] = packedReal[0]! + packedImaginary[0]!;
  real[half] = packedReal[0]! - packedImaginary[0]!;
  imaginary[0] = 0;
  imaginary[half] = 0;
  // The spectra of the even and the odd samples, untangled by their symmetry.
  for (let bin = 1; bin < half; bin++) {
    const mirror = half - bin;
    const evenReal = (packedReal[bin]! + packedReal[mirror]!) / 2;
    const evenImaginary = (packedImaginary[bin]! - packedImaginary[mirror]!) / 2;
    const oddReal = (packedImaginary[bin]! + packedImaginary[mirror]!) / 2;
    const oddImaginary = (packedReal[mirror]! - packedReal[bin]!) / 2;
    const c = cosine[bin]!;
    const s = sine[bin]!;
    const binReal = evenReal + c * oddReal + s * oddImaginary;
    const binImaginary = evenImaginary + c * oddImaginary - s * oddReal;
    real[bin] = binReal;
    real[size - bin] = binReal;
    imaginary[bin] = binImaginary;
    imaginary[size - bin] = -binImaginary;
  }
}

function transformFromSpectrum({ size, cosine, sine, real, imaginary }: RealFftPlan, packed: FftPlan): void {
  const half = size / 2;
  const { real: packedReal, imaginary: packedImaginary, bitReversal } = packed;
  packedReal[0] = (real[0]! + real[half]!) / 2;
  packedImaginary[0] = (real[0]! - real[half]!) / 2;
  for (let bin = 1; bin < half; bin++) {
    const mirror = half - bin;
    const evenReal = (real[bin]! + real[mirror]!) / 2;
    const evenImaginary = (imaginary[bin]! - imaginary[mirror]!) / 2;
    const differenceReal = (real[bin]! - real[mirror]!) / 2;
    const differenceImaginary = (imaginary[bin]! + imaginary[mirror]!) / 2;
    const c = cosine[bin]!;
    const s = sine[bin]!;
    const place = bitReversal[bin]!;
    packedReal[place] = evenReal - s * differenceReal - c * differenceImaginary;
    packedImaginary[place] = evenImaginary + c * differenceReal - s * differenceImaginary;
  }
  transformPermuted(packed, true);
  for (let index = 0; index < half; index++) {
    real[2 * index] = packedReal[index]!;
    real[2 * index + 1] = packedImaginary[index]!;
  }
  imaginary.fill(0);
}
