import type { CavityAcousticScale } from '../acoustics/cavityDefaults';
import { createRealFftPlan, executeRealFft } from './fftPlan';
import type { PcmChannel } from './pcmChannel';
import { isFinitePcmChannel } from './pcmChannel';
import { resolveWaterAcousticNonlinearityApparatus } from './waterAcousticApparatus';

export const WATER_FRAME_SIZE = 2048;

/** What a frame held before and after its way through the water, as sums of squared samples. */
interface WaterFrameEnergies {
  readonly inputEnergy: number;
  readonly projectedEnergy: number;
  readonly correctionEnergy: number;
}

/**
 * Sends one frame of sound through water that steepens its waves: x + τ·x·dx/dt, the first order of finite
 * amplitude, computed at twice the rate so that nothing folds back.
 */
interface WaterAcousticFrameTransform {
  readonly active: boolean;
  transform(input: PcmChannel, output: Float64Array): WaterFrameEnergies;
}

export function createWaterAcousticFrameTransform({
  sampleRate,
  cavityAcousticScale,
  size = WATER_FRAME_SIZE,
}: {
  readonly sampleRate: number;
  readonly cavityAcousticScale?: Partial<CavityAcousticScale> | null;
  readonly size?: number;
}): WaterAcousticFrameTransform {
  const { active, propagationTimeScaleSeconds } =
    resolveWaterAcousticNonlinearityApparatus(cavityAcousticScale);
  if (!Number.isFinite(sampleRate) || sampleRate <= 0)
    throw new TypeError('Water acoustic drive requires a positive sampleRate');
  // Beyond this a shock forms, which no first-order model can tell of.
  if (propagationTimeScaleSeconds * Math.PI * sampleRate >= 1)
    throw new RangeError('Water acoustic apparatus exceeds the pre-shock weak model at Nyquist');
  const frame = createRealFftPlan(size);
  const oversampled = createRealFftPlan(2 * size);
  const half = size / 2;
  const steepening = (propagationTimeScaleSeconds * Math.PI * sampleRate) / (2 * size);

  /** Leaves the projected frame in the frame plan and answers the energy of what was added. */
  function project(): number {
    const { real, imaginary } = frame;
    executeRealFft(frame);
    // An inverse transform reads only the lower half of a spectrum, so only that is written.
    oversampled.real.fill(0, half + 1, size + 1);
    oversampled.imaginary.fill(0, half, size + 1);
    for (let bin = 0; bin < half; bin++) {
      oversampled.real[bin] = 2 * real[bin]!;
      oversampled.imaginary[bin] = 2 * imaginary[bin]!;
    }
    oversampled.real[half] = real[half]!;
    executeRealFft(oversampled, true);
    for (let index = 0; index < 2 * size; index++) oversampled.real[index]! *= oversampled.real[index]!;
    executeRealFft(oversampled);
    let correctionEnergy = 0;
    for (let bin = 1; bin < half; bin++) {
      const factor = steepening * bin;
      const correctionReal = -factor * oversampled.imaginary[bin]!;
      const correctionImaginary = factor * oversampled.real[bin]!;
      real[bin]! += correctionReal;
      imaginary[bin]! += correctionImaginary;
      correctionEnergy += (2 * (correctionReal ** 2 + correctionImaginary ** 2)) / size;
    }
    executeRealFft(frame, true);
    return correctionEnergy;
  }

  return {
    active,
    transform(input, output) {
      if (
        !isFinitePcmChannel(input, size) ||
        !(output instanceof Float64Array) ||
        output.length !== size ||
        output.buffer === input.buffer
      )
        throw new TypeError('Water frame requires finite PCM and distinct Float64 output');
      frame.real.set(input);
      const inputEnergy = sumOfSquares(frame.real);
      const correctionEnergy = active ? project() : 0;
      const projectedEnergy = active ? sumOfSquares(frame.real) : inputEnergy;
      // A sum of squares is finite only if every sample is.
      const isInRange =
        Number.isFinite(inputEnergy) && Number.isFinite(projectedEnergy) && Number.isFinite(correctionEnergy);
      if (!isInRange) throw new RangeError('Water frame overflowed its finite numerical range');
      output.set(frame.real);
      return { inputEnergy, projectedEnergy, correctionEnergy };
    },
  };
}

function sumOfSquares(samples: Float64Array): number {
  let sum = 0;
  for (let index = 0; index < samples.length; index++) sum += samples[index]! * samples[index]!;
  return sum;
}
