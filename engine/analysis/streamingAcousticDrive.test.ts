/*
 * Feeds synthetic sound through the acoustic drive and checks timing, sample values, energy and
 * failures. Most tests go through prepare, which cuts the input into blocks of chosen lengths and
 * gathers the emitted blocks in order. Steepening is also checked on the water transform directly,
 * against the slope of a sine worked out by hand.
 */
import { expect, test } from 'vitest';
import {
  CAVITY_ACOUSTIC_DEFAULTS,
  createStreamingAcousticDrive,
  createWaterAcousticFrameTransform,
  resolveWaterAcousticNonlinearityApparatus,
} from '#engine';

/**
 * Zero pressure switches the water off, which leaves only the removal of the constant part.
 */
const linear = { incidentPeakPressurePascalAtFullScale: 0 };

/** Feeds a drive in blocks of the given lengths and gathers what comes out. */
function prepare(
  samples: Float64Array[],
  lengths: number[],
  cavityAcousticScale: object = CAVITY_ACOUSTIC_DEFAULTS,
) {
  const channelCount = samples.length;
  const drive = createStreamingAcousticDrive({ sampleRate: 48000, channelCount, cavityAcousticScale });
  const blocks: number[][] = [];
  const output = samples.map(() => [] as number[]);
  let from = 0;
  for (const length of lengths) {
    drive.process(
      samples.map((channel) => channel.subarray(from, from + length)),
      (prepared, { startFrame, frameCount, availableAfterInputFrame }) => {
        blocks.push([startFrame, frameCount, availableAfterInputFrame]);
        // Spreading copies the values at once, as the lent block is overwritten by later ones.
        for (const [channel, block] of prepared.entries()) output[channel]!.push(...block);
      },
    );
    from += length;
  }
  return { blocks, output, status: drive.read() };
}

const tone = (length: number, period: number, amplitude = 0.5) =>
  Float64Array.from({ length }, (_, n) => amplitude * Math.sin((2 * Math.PI * n) / period));

test('with water in the way, each block comes out four blocks later', () => {
  const samples = tone(6 * 512, 64);
  const { blocks, status } = prepare([samples], [512, 512, 512, 512, 512, 512]);
  // Six blocks bring in 3072 frames and the last 2048 are held back, so 1024 come out. The first
  // 512 of them are complete once 512 + 2048 = 2560 frames have gone in.
  expect(blocks).toEqual([
    [0, 512, 2560],
    [512, 512, 3072],
  ]);
  expect(status).toMatchObject({ preparedFrames: 1024, delayFrames: 2048, pendingFrames: 2048 });
});

test('without water, sound comes out as it goes in, in blocks of at most 512', () => {
  // The 700 frames split into 512 and 188; the empty call that follows emits nothing.
  const { blocks, status } = prepare([tone(700, 64)], [700, 0], linear);
  expect(blocks).toEqual([
    [0, 512, 512],
    [512, 188, 700],
  ]);
  expect(status).toMatchObject({ active: false, delayFrames: 0, pendingFrames: 0, phase: 'running' });
});

test('how the samples are cut into blocks changes nothing', () => {
  const samples = [tone(8000, 50), tone(8000, 31, 0.2)];
  const whole = prepare(samples, [8000]).output;
  // The lengths add up to 8000 and mostly miss the multiples of 512, so projections fall in the
  // middle of calls.
  const pieces = prepare(samples, [1, 511, 600, 2048, 40, 4800]).output;
  expect(whole[1]).toHaveLength(8000 - 2048);
  for (const [channel, values] of whole.entries())
    for (const [index, value] of values.entries()) expect(pieces[channel]![index]).toBeCloseTo(value, 14);
});

test('water steepens a wave by its own slope and keeps its energy', () => {
  const size = 2048;
  const period = 64;
  // The 2048 samples hold 32 whole periods of 64, so the frame's end joins its beginning without a
  // jump.
  const input = tone(size, period);
  const output = new Float64Array(size);
  const { transform } = createWaterAcousticFrameTransform({ sampleRate: 48000 });
  const { inputEnergy, correctionEnergy } = transform(input, output);
  const water = resolveWaterAcousticNonlinearityApparatus();
  expect(water.propagationTimeScaleSeconds).toBeCloseTo(6.7613e-7, 11);
  for (const [n, x] of input.entries()) {
    // The derivative of the sine per sample, times 48000 to make it a slope per second; multiplied
    // by a time in seconds it gives a plain sample value again.
    const slope = 0.5 * Math.cos((2 * Math.PI * n) / period) * ((2 * Math.PI) / period) * 48000;
    expect(output[n]).toBeCloseTo(x + water.propagationTimeScaleSeconds * x * slope, 12);
  }
  expect(correctionEnergy).toBeGreaterThan(0);

  // The drive gives both channels one gain, so that neither grows against the other.
  const loud = tone(8192, period);
  const { output: prepared } = prepare([loud, loud.map((x) => x / 1000)], [8192]);
  // These 4096 samples are twice the length of the frame measured above, hence inputEnergy * 2.
  // They leave out the first 2048.
  const energy = (samples: number[]) => samples.slice(2048, 6144).reduce((sum, x) => sum + x * x, 0);
  expect(energy(prepared[0]!) / (inputEnergy * 2)).toBeCloseTo(1, 2);
  // A channel 1000 times quieter has a millionth of the energy, which the factor 1e6 undoes.
  expect((energy(prepared[1]!) * 1e6) / (inputEnergy * 2)).toBeCloseTo(1, 2);
});

test('a constant input fades within some 32 ms, and silence becomes exactly silent', () => {
  const length = 48000 * 15;
  // The input is 1 for 4800 samples, a tenth of a second, and 0 for the rest of the 15 seconds.
  const constant = new Float64Array(length).fill(1, 0, 4800);
  const [output] = prepare([constant], [length], linear).output as [number[]];
  // 1528 samples at 48000 are about 31.8 ms, the time in which the constant falls to 1/e.
  expect(output[1528]).toBeCloseTo(Math.exp(-1), 3);
  // By now about 0.04 of the constant is left, so the input's drop from 1 to 0 throws the output
  // to about -0.96.
  expect(output[4800]).toBeLessThan(-0.9);
  // Decay alone would still leave something near 1e-203, which a double can hold, so this asks for
  // a true zero.
  expect(output.at(-1)).toBe(0);
});

// The last column is null for inactive water, 'active' for active water, and otherwise a part of
// the expected error message.
test.each<[string, object | null, string | null]>([
  ['no scale at all, which means the defaults', null, 'active'],
  ['a scale that declares no pressure', { sideLengthMeters: 3 }, null],
  ['another medium without pressure', { acousticMedium: 'air', ...linear }, null],
  [
    'another medium',
    { acousticMedium: 'air', incidentPeakPressurePascalAtFullScale: 1 },
    'supports water, received air',
  ],
  ['a negative pressure', { incidentPeakPressurePascalAtFullScale: -1 }, 'must be positive, zero, or null'],
  [
    'a cavity without size',
    { ...CAVITY_ACOUSTIC_DEFAULTS, sideLengthMeters: 0 },
    'sideLengthMeters must be positive',
  ],
  [
    'a shock',
    { ...CAVITY_ACOUSTIC_DEFAULTS, incidentPeakPressurePascalAtFullScale: 1e6 },
    'pre-shock weak model',
  ],
])('water from %s', (_case, cavityAcousticScale, expected) => {
  const create = () =>
    createStreamingAcousticDrive({ sampleRate: 48000, channelCount: 2, cavityAcousticScale }).read().active;
  if (expected === null || expected === 'active') expect(create()).toBe(expected === 'active');
  else expect(create).toThrow(expected);
});

test('a failure inside ends the drive, bad samples before it do not', () => {
  const drive = createStreamingAcousticDrive({
    sampleRate: 48000,
    channelCount: 1,
    cavityAcousticScale: linear,
  });
  const emit = () => {};
  // Samples are checked before the phase changes, so the drive is still running for the next call.
  expect(() => drive.process([Float32Array.of(Number.NaN)], emit)).toThrow('complete finite mono/stereo PCM');
  // The inner call is refused while the outer one is at work. The expectation catches that error
  // inside the consumer, so the outer call ends normally.
  drive.process([Float32Array.of(1)], () => {
    expect(() => drive.process([Float32Array.of(1)], emit)).toThrow('processing');
  });
  // An async consumer returns a promise, which is refused only after processing has begun, and so
  // this failure is final.
  expect(() => drive.process([Float32Array.of(1)], async () => {})).toThrow('consumed synchronously');
  expect(() => drive.process([Float32Array.of(1)], emit)).toThrow('faulted');
});
