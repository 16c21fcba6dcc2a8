/**
 * A complex transform of one size, with its tables and the arrays it works in. Write a signal into `real` and
 * `imaginary`, execute the plan, and read the result from the same places.
 */
export interface FftPlan {
  readonly size: number;
  readonly bitReversal: Uint32Array;
  readonly cosine: Float64Array;
  readonly sine: Float64Array;
  readonly real: Float64Array;
  readonly imaginary: Float64Array;
}

/** A transform of real signals at half the price: neighbouring samples travel as one complex number. */
export interface RealFftPlan {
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

/**
 * Transforms in place, in natural order: forward unscaled, inverse divided by the size. Radix 2, decimation in
 * time; the first two stages have trivial twiddles and run as one.
 */
export function executeFft(plan: FftPlan, inverse = false): void {
  const { size, bitReversal, cosine, sine, real, imaginary } = plan;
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

  const direction = inverse ? 1 : -1;
  if (size === 2) transformPair(real, imaginary);
  else transformQuartets(real, imaginary, size, direction);

  for (let width = 8; width <= size; width *= 2) {
    const half = width / 2;
    const stride = size / width;
    for (let group = 0; group < size; group += width) {
      for (let offset = 0, twiddle = 0; offset < half; offset++, twiddle += stride) {
        const top = group + offset;
        const bottom = top + half;
        const c = cosine[twiddle]!;
        const s = direction * sine[twiddle]!;
        const bottomReal = real[bottom]!;
        const bottomImaginary = imaginary[bottom]!;
        const turnedReal = c * bottomReal - s * bottomImaginary;
        const turnedImaginary = c * bottomImaginary + s * bottomReal;
        const topReal = real[top]!;
        const topImaginary = imaginary[top]!;
        real[bottom] = topReal - turnedReal;
        imaginary[bottom] = topImaginary - turnedImaginary;
        real[top] = topReal + turnedReal;
        imaginary[top] = topImaginary + turnedImaginary;
      }
    }
  }

  if (!inverse) return;
  const scale = 1 / size;
  for (let index = 0; index < size; index++) {
    real[index]! *= scale;
    imaginary[index]! *= scale;
  }
}

function transformPair(real: Float64Array, imaginary: Float64Array): void {
  for (const part of [real, imaginary]) {
    const first = part[0]!;
    const second = part[1]!;
    part[0] = first + second;
    part[1] = first - second;
  }
}

function transformQuartets(
  real: Float64Array,
  imaginary: Float64Array,
  size: number,
  direction: number,
): void {
  for (let group = 0; group < size; group += 4) {
    const evenReal = real[group]! + real[group + 1]!;
    const evenImaginary = imaginary[group]! + imaginary[group + 1]!;
    const evenRealDifference = real[group]! - real[group + 1]!;
    const evenImaginaryDifference = imaginary[group]! - imaginary[group + 1]!;
    const oddReal = real[group + 2]! + real[group + 3]!;
    const oddImaginary = imaginary[group + 2]! + imaginary[group + 3]!;
    // A quarter turn swaps the parts.
    const turnedReal = -direction * (imaginary[group + 2]! - imaginary[group + 3]!);
    const turnedImaginary = direction * (real[group + 2]! - real[group + 3]!);
    real[group] = evenReal + oddReal;
    imaginary[group] = evenImaginary + oddImaginary;
    real[group + 1] = evenRealDifference + turnedReal;
    imaginary[group + 1] = evenImaginaryDifference + turnedImaginary;
    real[group + 2] = evenReal - oddReal;
    imaginary[group + 2] = evenImaginary - oddImaginary;
    real[group + 3] = evenRealDifference - turnedReal;
    imaginary[group + 3] = evenImaginaryDifference - turnedImaginary;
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
  const packedReal = packed.real;
  const packedImaginary = packed.imaginary;
  for (let index = 0; index < half; index++) {
    packedReal[index] = real[2 * index]!;
    packedImaginary[index] = real[2 * index + 1]!;
  }
  executeFft(packed);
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
  const packedReal = packed.real;
  const packedImaginary = packed.imaginary;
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
    packedReal[bin] = evenReal - s * differenceReal - c * differenceImaginary;
    packedImaginary[bin] = evenImaginary + c * differenceReal - s * differenceImaginary;
  }
  executeFft(packed, true);
  for (let index = 0; index < half; index++) {
    real[2 * index] = packedReal[index]!;
    real[2 * index + 1] = packedImaginary[index]!;
  }
  imaginary.fill(0);
}
