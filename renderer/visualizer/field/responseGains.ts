import type { SlicedWork } from '../gpu/slicedWork';

/** Weights of the periodic Blackman window's spectrum at the offsets -2 … 2. */
export const WINDOW_TAPS = [0.04, -0.25, 0.42, -0.25, 0.04] as const;
export const WINDOW_REACH = 2;

/**
 * Bins of one shell where its response is too steep for 32-bit floats: lightly damped, near resonance. They are
 * computed in double precision, observation by observation.
 */
export interface SteepBins {
  readonly bins: Uint16Array;
  /** Twelve numbers to a bin, as `solveBinGains` writes them. */
  readonly gains: Float64Array;
  /** The windowed bins that these reach, counted from bin 1. */
  readonly firstWindowedBin: number;
  readonly windowedBinCount: number;
}

/**
 * How a shell answers a frame of input: response = G0·input spectrum + G1·Δpressure + G2·Δvelocity, each gain a
 * complex pair (pressure, velocity). Δ is one number for all bins, so its gains are windowed beforehand.
 */
export interface ResponseGains {
  /** G0: four numbers for each bin that windowing reads (see `windowInputStride`), shell after shell. */
  readonly inputGains: Float32Array;
  /** Windowed (G1, G2) of the pressure for bins 1 … N / 2, shell after shell; then those of the velocity. */
  readonly boundaryGains: Float32Array;
  readonly steepBins: readonly SteepBins[];
  /** Σ |G0|² over the shells for bins 1 … N / 2: how loud a bin's input becomes. */
  readonly power: Float64Array;
}

/** The shells' one-sample steps and the frame that their response is seen through. */
export interface ResponseFrame {
  readonly shellCount: number;
  readonly channelCount: number;
  readonly frameSize: number;
  readonly transitions: ArrayLike<number>;
}

/** Bins -1 … N / 2 + 2: what windowing bins 1 … N / 2 reads. */
export const windowInputStride = (frameSize: number) => frameSize / 2 + 2 * WINDOW_REACH;

/** The bin that holds the same information in a real frame's spectrum, conjugated if it is another one. */
export function foldBin(bin: number, frameSize: number): number {
  if (bin < 0) return -bin;
  return bin > frameSize / 2 ? frameSize - bin : bin;
}

/** Makes windowed power one-sided and independent of the window's own energy; the last bin has no mirror image. */
export function windowScale(bin: number, { frameSize, channelCount }: ResponseFrame): number {
  const windowEnergy = frameSize * (0.42 ** 2 + (0.5 ** 2 + 0.08 ** 2) / 2);
  return Math.sqrt((bin === frameSize / 2 ? 1 : 2) / (channelCount * frameSize * windowEnergy));
}

/** Beyond this rounding error of a 32-bit evaluation a bin counts as steep. */
const STEEPEST_ROUNDING = 1e-6;

/**
 * The exact gains at one frequency, cos + i·sin: the shell's recurrence solved for a periodic frame. Writes G0,
 * G1 and G2 (complex pressure, complex velocity each) and returns the rounding error of a 32-bit evaluation.
 */
export function solveBinGains(
  transitions: ArrayLike<number>,
  shell: number,
  cos: number,
  sin: number,
  gains: Float64Array,
  at: number,
): number {
  const f00 = transitions[6 * shell]!;
  const f01 = transitions[6 * shell + 1]!;
  const f10 = transitions[6 * shell + 2]!;
  const f11 = transitions[6 * shell + 3]!;
  const b0 = transitions[6 * shell + 4]!;
  const b1 = transitions[6 * shell + 5]!;
  const first = cos - f00;
  const second = cos - f11;
  const re = first * second - sin * sin - f01 * f10;
  const im = sin * (first + second);
  const squared = re * re + im * im;
  if (!(squared > 0 && squared < Number.POSITIVE_INFINITY)) {
    throw new RangeError('singular GPU spectral resolvent');
  }
  const scaledRe = re / squared;
  const scaledIm = im / squared;
  const put = (offset: number, x: number, y: number) => {
    gains[at + offset] = x * scaledRe + y * scaledIm;
    gains[at + offset + 1] = y * scaledRe - x * scaledIm;
  };
  put(0, second * b0 + f01 * b1, sin * b0);
  put(2, f10 * b0 + first * b1, sin * b1);
  put(4, sin * sin - cos * second, -sin * (cos + second));
  put(6, -cos * f10, -sin * f10);
  put(8, -cos * f01, -sin * f01);
  put(10, sin * sin - cos * first, -sin * (cos + first));
  const firstDistance = Math.sqrt(first * first + sin * sin);
  const secondDistance = Math.sqrt(second * second + sin * sin);
  const norm = Math.max(firstDistance + Math.abs(f10), secondDistance + Math.abs(f01));
  const adjugateNorm = Math.max(secondDistance + Math.abs(f10), firstDistance + Math.abs(f01));
  return (2 ** -24 * Math.max(1, norm) * adjugateNorm) / Math.sqrt(squared);
}

/** Where a bin's gains hold G1 and G2 of the pressure, then of the velocity. */
const BOUNDARY_GAIN_PARTS = [4, 5, 8, 9, 6, 7, 10, 11] as const;

/** Solves every shell at every bin; pauses after each shell. */
export function* buildResponseGains(frame: ResponseFrame): SlicedWork<ResponseGains> {
  const { shellCount, frameSize, transitions } = frame;
  if (transitions.length !== 6 * shellCount || !Array.from(transitions).every(Number.isFinite)) {
    throw new RangeError('spectral expansion requires complete finite transitions');
  }
  const half = frameSize / 2;
  const stride = windowInputStride(frameSize);
  const inputGains = new Float32Array(4 * stride * shellCount);
  const boundaryGains = new Float32Array(8 * half * shellCount);
  const power = new Float64Array(half);
  const steepBins: SteepBins[] = [];
  const bins = Array.from({ length: half + 1 }, (_, bin) => ({
    cos: Math.cos((2 * Math.PI * bin) / frameSize),
    sin: bin === 0 || bin === half ? 0 : Math.sin((2 * Math.PI * bin) / frameSize),
    scale: windowScale(bin, frame),
  }));

  // One shell's gains at the bins that windowing reads: those beyond the ends are mirrored from within.
  const gains = new Float64Array(12 * stride);
  const place = (bin: number) => 12 * (bin - 1 + WINDOW_REACH);
  for (let shell = 0; shell < shellCount; shell++) {
    const steep: number[] = [];
    bins.forEach(({ cos, sin }, bin) => {
      const at = place(bin);
      if (solveBinGains(transitions, shell, cos, sin, gains, at) > STEEPEST_ROUNDING) steep.push(bin);
      if (bin > 0) {
        power[bin - 1]! += gains[at]! ** 2 + gains[at + 1]! ** 2 + gains[at + 2]! ** 2 + gains[at + 3]! ** 2;
      }
    });
    steepBins.push(takeSteepBins(steep, gains, place, half));
    for (const bin of [-1, half + 1, half + 2]) {
      const from = place(foldBin(bin, frameSize));
      for (let part = 0; part < 12; part++) {
        gains[place(bin) + part] = part % 2 === 0 ? gains[from + part]! : -gains[from + part]!;
      }
    }

    for (let at = 0; at < stride; at++) {
      for (let part = 0; part < 4; part++) {
        inputGains[4 * (stride * shell + at) + part] = gains[12 * at + part]!;
      }
    }
    for (let part = 0; part < 8; part++) {
      const source = BOUNDARY_GAIN_PARTS[part]!;
      const out = 4 * half * (shell + (part < 4 ? 0 : shellCount)) + (part % 4);
      for (let at = 0; at < half; at++) {
        const from = 12 * at + source;
        const sum =
          WINDOW_TAPS[0] * (gains[from]! + gains[from + 48]!) +
          WINDOW_TAPS[1] * (gains[from + 12]! + gains[from + 36]!) +
          WINDOW_TAPS[2] * gains[from + 24]!;
        boundaryGains[out + 4 * at] = bins[at + 1]!.scale * sum;
      }
    }
    yield;
  }
  if (!inputGains.every(Number.isFinite) || !boundaryGains.every(Number.isFinite)) {
    throw new RangeError('GPU spectral resolvent exceeds Float32 range');
  }
  return { inputGains, boundaryGains, steepBins, power };
}

/** Moves the steep bins' gains out of the common table, where they then count as 0. */
function takeSteepBins(
  bins: readonly number[],
  gains: Float64Array,
  place: (bin: number) => number,
  half: number,
): SteepBins {
  const own = new Float64Array(12 * bins.length);
  bins.forEach((bin, at) => {
    own.set(gains.subarray(place(bin), place(bin) + 12), 12 * at);
    gains.fill(0, place(bin), place(bin) + 12);
  });
  const first = Math.max(1, (bins[0] ?? 0) - WINDOW_REACH);
  const last = Math.min(half, (bins.at(-1) ?? 0) + WINDOW_REACH);
  return {
    bins: Uint16Array.from(bins),
    gains: own,
    firstWindowedBin: first - 1,
    windowedBinCount: bins.length ? last - first + 1 : 0,
  };
}
