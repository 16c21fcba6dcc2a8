/*
 * Drives a set of damped shells with PCM and reports their states, their exposure-weighted moments
 * and a spectrum. Settings are checked and turned into fixed transitions once; after that, each
 * call copies its input in runs and passes every run to the moments, the resonators and the
 * spectrum, in that order. These three keep the state between calls, so samples may arrive in
 * blocks of different lengths.
 */
import { DEFAULT_EXPOSURE_SECONDS, RESPONSE_SPECTRUM_HOP_SIZE } from '../acoustics/broadbandApparatus';
import { modalTransition } from '../acoustics/modalTransition';
import type { ResponseSpectrumSnapshot } from './broadbandResponseSpectrum';
import { createBroadbandResponseSpectrum } from './broadbandResponseSpectrum';
import type { ModalMoments } from './modalResponseMoments';
import { createModalResponseMoments } from './modalResponseMoments';
import type { PcmChannel } from './pcmChannel';
import { isFinitePcmChannel } from './pcmChannel';
import { createShellResonators } from './shellResonators';

/** The eight-point Gauss–Legendre rule on [−1, 1], in increasing order: position, weight. */
const QUADRATURE = [
  [-0.9602898564975363, 0.10122853629037626],
  [-0.7966664774136267, 0.22238103445337448],
  [-0.525532409916329, 0.31370664587788727],
  [-0.1834346424956498, 0.362683783378362],
  [0.1834346424956498, 0.362683783378362],
  [0.525532409916329, 0.31370664587788727],
  [0.7966664774136267, 0.22238103445337448],
  [0.9602898564975363, 0.10122853629037626],
] as const;

export interface ResponseShell {
  readonly naturalFrequencyHz: number;
  readonly qualityFactor: number;
}

/** How the cavity stands after so many samples: the state of its shells, their moments and their last spectrum. */
export interface ModalResponseSnapshot extends ModalMoments {
  readonly sampleIndex: number;
  readonly pressure: Float64Array;
  readonly velocity: Float64Array;
  readonly spectral: ResponseSpectrumSnapshot;
}

/** The sounding cavity: it moves only with the samples it is given, and every reading is a copy of its own. */
export interface BroadbandModalResponse {
  advance(channels: readonly PcmChannel[]): void;
  read(): ModalResponseSnapshot;
}

export function createBroadbandModalResponse({
  shells,
  sampleRate,
  channelCount = 1,
  exposureSeconds = DEFAULT_EXPOSURE_SECONDS,
}: {
  readonly shells: readonly ResponseShell[];
  readonly sampleRate: number;
  readonly channelCount?: number;
  readonly exposureSeconds?: number;
}): BroadbandModalResponse {
  // Comparisons with NaN are false, but infinity would pass them, so both values are also tested
  // for being finite.
  const isObservable =
    Number.isFinite(sampleRate) &&
    sampleRate > 0 &&
    Number.isFinite(exposureSeconds) &&
    exposureSeconds >= 1 / sampleRate;
  if (!isObservable)
    throw new RangeError('sample rate must be positive and exposure must span at least one sample');
  if (!(shells?.length > 0) || (channelCount !== 1 && channelCount !== 2))
    throw new RangeError('a nonempty shell atlas and mono/stereo layout are required');
  // A quality of 0.5 is critical damping, the lowest allowed; an infinite one, a shell without
  // loss, is refused as well.
  for (const { naturalFrequencyHz, qualityFactor } of shells) {
    const isWithinNyquist = naturalFrequencyHz > 0 && naturalFrequencyHz <= sampleRate / 2;
    if (!isWithinNyquist || !Number.isFinite(qualityFactor) || qualityFactor < 0.5)
      throw new RangeError('shell frequency must be within Nyquist and Q at least 0.5');
  }

  // A shell of 200 Hz with quality 12 becomes an angular frequency of about 1256.6 and a damping
  // of about 104.7 per second.
  const observed = shells.map(({ naturalFrequencyHz, qualityFactor }) => {
    const angular = 2 * Math.PI * naturalFrequencyHz;
    return { angular, damping: angular / qualityFactor };
  });
  const stepAll = (time: number) =>
    observed.map(({ angular, damping }) => modalTransition(angular, damping, time));
  const hold = 1 / sampleRate;
  // Six numbers for each shell, one shell after another: four for the state and two for the held
  // input.
  const transitions = Float64Array.from(stepAll(hold).flat());
  // Moves the quadrature from [−1, 1] onto the length of one sample, for an integral of the
  // moments inside it. Position −1 would be the start and 1 the end; the factor of a half in the
  // share comes from this change of scale. The weight also averages over the channels and fades
  // each node by the time left until the sample ends.
  const nodes = QUADRATURE.map(([position, weight]) => {
    const time = ((position + 1) * hold) / 2;
    const share = (weight * hold) / (2 * exposureSeconds * channelCount);
    return { transitions: stepAll(time), weight: share * Math.exp(-(hold - time) / exposureSeconds) };
  });
  const longestRun = RESPONSE_SPECTRUM_HOP_SIZE;
  const resonators = createShellResonators({
    transitions,
    channelCount,
    decay: Math.exp(-hold / exposureSeconds),
    longestRun,
  });
  const moments = createModalResponseMoments({
    shells: observed,
    transitions,
    channelCount,
    sampleRate,
    exposureSeconds,
    nodes,
    longestRun,
  });
  const spectrum = createBroadbandResponseSpectrum({ transitions, channelCount, sampleRate });
  // Reused for each run, and long enough for one hop; the copy also brings every input to double
  // precision.
  const inputs = Array.from({ length: channelCount }, () => new Float64Array(longestRun));
  let sampleIndex = 0;

  return {
    advance(channels) {
      if (channels?.length !== channelCount) throw new RangeError('channel layout changed');
      // Without a first channel the length is NaN, which the next check refuses.
      const length = channels[0]?.length ?? Number.NaN;
      if (!Number.isSafeInteger(sampleIndex + length)) throw new RangeError('invalid sample count');
      // All channels are checked before the first run, so a bad block is refused with no shell
      // moved.
      if (!channels.every((channel) => isFinitePcmChannel(channel, length)))
        throw new RangeError('audio channels must be equal-length finite PCM');
      for (let from = 0; from < length; ) {
        // A run stops where the spectrum's room ends, so a longer block is split there and the
        // spectrum gets the shells' state at that very sample. An empty block makes no run at all.
        const count = Math.min(length - from, spectrum.readRoom());
        for (let channel = 0; channel < channelCount; channel++) {
          const input = inputs[channel]!;
          const source = channels[channel]!;
          for (let index = 0; index < count; index++) input[index] = source[from + index]!;
        }
        // The moments need the shells as they stand at the start of the run, so they go before the
        // resonators; the spectrum needs the state at its end, so it goes last.
        moments.advance(resonators, inputs, count);
        resonators.advance(inputs, count);
        spectrum.advance(resonators.pressure, resonators.velocity, inputs, count);
        from += count;
      }
      sampleIndex += length;
    },

    // The moments are read together with the resonators, whose present state they draw on. The
    // slices keep later samples from changing a snapshot already given out.
    read: () => ({
      sampleIndex,
      pressure: resonators.pressure.slice(),
      velocity: resonators.velocity.slice(),
      ...moments.read(resonators),
      spectral: spectrum.read(),
    }),
  };
}
