import { WINDOW_TAPS } from './responseGains';

/** Bins are computed in groups of this size. */
const GROUP = 16;
/** Below this share of the whole a sum of 32-bit floats loses them anyway. */
const NEGLIGIBLE = 2 ** -24;
/** The estimate knows the input only, not what the shells still ring with, so it runs a little low. */
const MARGIN = 1.15;

/**
 * How many bins, from the first on, a response spectrum needs: most sounds say nothing above a few kilohertz.
 * `input` holds four numbers (left re, im; right re, im) for each bin that windowing reads, `power` how strongly
 * the shells answer at bins 1, 2, …; at least `least` bins are kept.
 */
export function findSignificantBinCount(input: Float32Array, power: Float64Array, least: number): number {
  const shares = new Float64Array(power.length);
  let total = 0;
  for (let bin = 0; bin < power.length; bin++) {
    let energy = 0;
    for (let part = 0; part < 4; part++) {
      const from = 4 * bin + part;
      const seen =
        WINDOW_TAPS[0] * (input[from]! + input[from + 16]!) +
        WINDOW_TAPS[1] * (input[from + 4]! + input[from + 12]!) +
        WINDOW_TAPS[2] * input[from + 8]!;
      energy += seen * seen;
    }
    shares[bin] = energy * power[bin]!;
    total += shares[bin]!;
  }
  let rest = 0;
  let count = power.length;
  while (count > 0 && rest + shares[count - 1]! <= NEGLIGIBLE * total) rest += shares[--count]!;
  const needed = Math.max(least, count * MARGIN, 1);
  return Math.min(power.length, Math.ceil(needed / GROUP) * GROUP);
}
