/*
 * Removes the constant offset from one or two channels by following each channel's slow average
 * and subtracting it. The averages carry over from block to block, so one blocker serves one
 * stream, with its blocks given in order. A block is checked in full before anything is written,
 * so a refused one changes neither the outputs nor the averages.
 */
import type { PcmChannel } from './pcmChannel';
import { isFinitePcmChannel } from './pcmChannel';

const DC_CUTOFF_HZ = 5;
const NEGLIGIBLE_LEVEL = 1e-150;

/** Takes the constant part out of sound, channel by channel, and remembers where it stood between blocks. */
interface AcousticDcBlocker {
  process(channels: readonly PcmChannel[], outputs: readonly Float64Array[]): void;
}

export function createAcousticDcBlocker({
  sampleRate,
  channelCount,
}: {
  readonly sampleRate: number;
  readonly channelCount: number;
}): AcousticDcBlocker {
  if (
    !Number.isFinite(sampleRate) ||
    sampleRate <= 2 * DC_CUTOFF_HZ ||
    (channelCount !== 1 && channelCount !== 2)
  )
    throw new RangeError('DC preparation requires a valid audio rate and mono/stereo layout');
  // The share of the remaining difference that the average takes up per sample, about 0.000654 at
  // 48000 Hz. expm1 keeps the digits that 1 − exp would lose so close to zero.
  const approach = -Math.expm1((-2 * Math.PI * DC_CUTOFF_HZ) / sampleRate);
  const lows = new Float64Array(channelCount);

  return {
    process(channels, outputs) {
      const length = channels?.[0]?.length;
      if (
        channels?.length !== channelCount ||
        outputs?.length !== channelCount ||
        !Number.isSafeInteger(length)
      )
        throw new RangeError('DC preparation channel layout changed');
      for (let channel = 0; channel < channelCount; channel++) {
        const output = outputs[channel];
        if (
          !isFinitePcmChannel(channels[channel], length!) ||
          !(output instanceof Float64Array) ||
          output.length !== length
        )
          throw new RangeError('DC preparation requires finite PCM and matching Float64 outputs');
      }
      for (let channel = 0; channel < channelCount; channel++) {
        const { buffer } = outputs[channel]!;
        // Compares whole buffers, so even views that don't overlap are refused. Writing one
        // channel therefore can't alter an input or another output.
        const isShared =
          channels.some((input) => input.buffer === buffer) ||
          outputs.some((other, index) => index !== channel && other.buffer === buffer);
        if (isShared) throw new RangeError('DC preparation outputs must have independent storage');
      }
      for (let channel = 0; channel < channelCount; channel++) {
        const input = channels[channel]!;
        const output = outputs[channel]!;
        let low = lows[channel]!;
        for (let index = 0; index < input.length; index++) {
          // The average from before this sample is subtracted. A constant 1 thus starts out as 1
          // and fades to about 1/e in 32 ms.
          const high = input[index]! - low;
          output[index] = high;
          low += approach * high;
        }
        // In silence it would creep among the smallest numbers, which processors are slow to reckon with.
        lows[channel] = Math.abs(low) < NEGLIGIBLE_LEVEL ? 0 : low;
      }
    },
  };
}
