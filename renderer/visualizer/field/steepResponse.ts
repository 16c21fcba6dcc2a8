import {
  foldBin,
  type ResponseFrame,
  type SteepBins,
  WINDOW_REACH,
  WINDOW_TAPS,
  windowScale,
} from './responseGains';

/** A shell's windowed bins that steep bins reach, counted from bin 1, and where their values are kept. */
interface SteepRun {
  readonly firstBin: number;
  readonly binCount: number;
  readonly place: number;
}

/** A steep bin's share in a windowed one. */
interface Contribution {
  readonly source: number;
  readonly place: number;
  readonly weight: number;
  readonly conjugated: boolean;
}

/**
 * The part of the response spectrum that 32-bit floats would spoil, in double precision. Values are kept as the
 * shader adds them: for each place the pressure (left re, im; right re, im), then the velocity.
 */
export function createSteepResponse(steepBins: readonly SteepBins[], frame: ResponseFrame) {
  const { frameSize, channelCount } = frame;
  const half = frameSize / 2;
  const runs: SteepRun[] = [];
  const contributions: Contribution[] = [];
  let places = 0;
  let sources = 0;
  for (const { bins, firstWindowedBin, windowedBinCount } of steepBins) {
    runs.push({ firstBin: firstWindowedBin, binCount: windowedBinCount, place: places });
    const sourceOf = new Map([...bins].map((bin, at) => [bin, sources + at]));
    for (let at = 0; at < windowedBinCount; at++) {
      const bin = firstWindowedBin + at + 1;
      WINDOW_TAPS.forEach((tap, offset) => {
        const read = bin + offset - WINDOW_REACH;
        const folded = foldBin(read, frameSize);
        const source = sourceOf.get(folded);
        if (source === undefined) return;
        const weight = tap * windowScale(bin, frame);
        contributions.push({ source, place: places + at, weight, conjugated: folded !== read });
      });
    }
    places += windowedBinCount;
    sources += bins.length;
  }
  const responses = new Float64Array(8 * sources);
  const sums = new Float64Array(8 * places);

  /** One shell's exact response at its steep bins. */
  function respond(shell: number, from: number, inputSpectrum: Float64Array, boundaryDelta: Float64Array) {
    const { bins, gains } = steepBins[shell]!;
    for (let channel = 0; channel < channelCount; channel++) {
      const row = 2 * (channel * steepBins.length + shell);
      const pressureDelta = boundaryDelta[row]!;
      const velocityDelta = boundaryDelta[row + 1]!;
      for (let at = 0; at < bins.length; at++) {
        const re = inputSpectrum[2 * (channel * (half + 1) + bins[at]!)]!;
        const im = inputSpectrum[2 * (channel * (half + 1) + bins[at]!) + 1]!;
        for (const part of [0, 2]) {
          const gain = 12 * at + part;
          const out = 8 * (from + at) + 2 * part + 2 * channel;
          responses[out] =
            gains[gain]! * re -
            gains[gain + 1]! * im +
            gains[gain + 4]! * pressureDelta +
            gains[gain + 8]! * velocityDelta;
          responses[out + 1] =
            gains[gain]! * im +
            gains[gain + 1]! * re +
            gains[gain + 5]! * pressureDelta +
            gains[gain + 9]! * velocityDelta;
        }
      }
    }
  }

  return {
    runs,
    /** Eight numbers to each place. */
    valueCount: 8 * places,
    /** The windowed responses to one frame; valid until the next call. */
    evaluate(inputSpectrum: Float64Array, boundaryDelta: Float64Array): Float64Array {
      let from = 0;
      steepBins.forEach(({ bins }, shell) => {
        respond(shell, from, inputSpectrum, boundaryDelta);
        from += bins.length;
      });
      sums.fill(0);
      for (const { source, place, weight, conjugated } of contributions) {
        for (let part = 0; part < 8; part++) {
          const sign = conjugated && part % 2 === 1 ? -1 : 1;
          sums[8 * place + part]! += sign * weight * responses[8 * source + part]!;
        }
      }
      return sums;
    },
  };
}
