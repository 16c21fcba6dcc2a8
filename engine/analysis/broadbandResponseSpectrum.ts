import { RESPONSE_SPECTRUM_FRAME_SIZE, RESPONSE_SPECTRUM_HOP_SIZE } from '../acoustics/broadbandApparatus';
import { createRealFftPlan, executeRealFft } from './fftPlan';

/**
 * What is needed to rebuild the spectrum of every shell over the last frame, exactly, without ever transforming
 * one: the spectrum of the input, and by how much each shell's state changed between the frame's ends.
 */
export interface ResponseSpectrumSnapshot {
  readonly representation: 'finite-response-window-v1';
  readonly frameEndSample: number;
  readonly frameSize: number;
  readonly hopSize: number;
  readonly sampleRate: number;
  readonly channelCount: number;
  readonly shellCount: number;
  readonly transitions: Float64Array;
  readonly inputSpectrum: Float64Array;
  readonly boundaryDelta: Float64Array;
}

interface BroadbandResponseSpectrum {
  /** How many samples may be recorded at once: a frame can only end where a run does. */
  readRoom(): number;
  /** Records samples together with the state that the shells are in after the last of them. */
  advance(
    pressure: Float64Array,
    velocity: Float64Array,
    inputs: readonly Float64Array[],
    count: number,
  ): void;
  read(): ResponseSpectrumSnapshot;
}

export function createBroadbandResponseSpectrum({
  transitions,
  channelCount = 1,
  sampleRate,
  frameSize = RESPONSE_SPECTRUM_FRAME_SIZE,
  hopSize = RESPONSE_SPECTRUM_HOP_SIZE,
}: {
  /** Six numbers a shell, for a step of one sample. */
  readonly transitions: Float64Array;
  readonly channelCount?: number;
  readonly sampleRate: number;
  readonly frameSize?: number;
  readonly hopSize?: number;
}): BroadbandResponseSpectrum {
  const shellCount = transitions.length / 6;
  const isValid =
    Number.isSafeInteger(shellCount) &&
    shellCount > 0 &&
    transitions.every(Number.isFinite) &&
    (channelCount === 1 || channelCount === 2) &&
    Number.isFinite(sampleRate) &&
    sampleRate > 0 &&
    Number.isSafeInteger(hopSize) &&
    hopSize >= 1 &&
    Number.isSafeInteger(frameSize) &&
    frameSize >= Math.max(8, hopSize) &&
    frameSize % hopSize === 0;
  if (!isValid) throw new RangeError('invalid response spectrum configuration');
  for (let shell = 0; shell < shellCount; shell++)
    if (!isStable(transitions, 6 * shell))
      throw new RangeError('response spectral recurrence is unstable or singular');

  const plan = createRealFftPlan(frameSize);
  const binCount = frameSize / 2 + 1;
  const stateLength = shellCount * channelCount;
  const rings = Array.from({ length: channelCount }, () => new Float64Array(frameSize));
  const boundaryCount = frameSize / hopSize;
  const boundaryPressure = new Float64Array(boundaryCount * stateLength);
  const boundaryVelocity = new Float64Array(boundaryCount * stateLength);
  const inputSpectrum = new Float64Array(2 * channelCount * binCount);
  const boundaryDelta = new Float64Array(2 * stateLength);
  let sampleIndex = 0;
  let frameEndSample = 0;

  function analyseInput(channel: number): void {
    const ring = rings[channel]!;
    const oldest = sampleIndex % frameSize;
    plan.real.set(ring.subarray(oldest));
    plan.real.set(ring.subarray(0, oldest), frameSize - oldest);
    executeRealFft(plan);
    const offset = 2 * channel * binCount;
    for (let bin = 0; bin < binCount; bin++) {
      const real = plan.real[bin]!;
      const imaginary = plan.imaginary[bin]!;
      if (!Number.isFinite(real) || !Number.isFinite(imaginary))
        throw new RangeError('input spectrum exceeds finite numerical range');
      inputSpectrum[offset + 2 * bin] = real;
      inputSpectrum[offset + 2 * bin + 1] = imaginary;
    }
  }

  /** The slot that is written now was written last one whole frame ago. */
  function compareBoundaries(pressure: Float64Array, velocity: Float64Array): void {
    const slot = ((sampleIndex / hopSize) % boundaryCount) * stateLength;
    for (let index = 0; index < stateLength; index++) {
      const pressureChange = pressure[index]! - boundaryPressure[slot + index]!;
      const velocityChange = velocity[index]! - boundaryVelocity[slot + index]!;
      if (!Number.isFinite(pressureChange) || !Number.isFinite(velocityChange))
        throw new RangeError('response boundary exceeds finite numerical range');
      boundaryDelta[2 * index] = pressureChange;
      boundaryDelta[2 * index + 1] = velocityChange;
      boundaryPressure[slot + index] = pressure[index]!;
      boundaryVelocity[slot + index] = velocity[index]!;
    }
  }

  return {
    readRoom: () => hopSize - (sampleIndex % hopSize),

    advance(pressure, velocity, inputs, count) {
      if (count > hopSize - (sampleIndex % hopSize)) throw new RangeError('a run crosses the end of a frame');
      const place = sampleIndex % frameSize;
      for (let channel = 0; channel < channelCount; channel++) {
        const ring = rings[channel]!;
        const input = inputs[channel]!;
        for (let index = 0; index < count; index++) ring[place + index] = input[index]!;
      }
      sampleIndex += count;
      if (sampleIndex % hopSize !== 0) return;
      for (let channel = 0; channel < channelCount; channel++) analyseInput(channel);
      compareBoundaries(pressure, velocity);
      frameEndSample = sampleIndex;
    },

    read: () => ({
      representation: 'finite-response-window-v1',
      frameEndSample,
      frameSize,
      hopSize,
      sampleRate,
      channelCount,
      shellCount,
      transitions: transitions.slice(),
      inputSpectrum: inputSpectrum.slice(),
      boundaryDelta: boundaryDelta.slice(),
    }),
  };
}

/** Whether a shell's ringing dies away: both eigenvalues of its step lie inside the unit circle. */
function isStable(transitions: Float64Array, offset: number): boolean {
  const [a, b, c, d] = transitions.subarray(offset, offset + 4) as unknown as [
    number,
    number,
    number,
    number,
  ];
  return 1 - (a * d - b * c) > 0 && (1 - a) * (1 - d) - b * c > 0 && (1 + a) * (1 + d) - b * c > 0;
}
