/*
 * Compares the modal response with slow reference calculations made from its definition. A
 * fine-stepped simulation supplies the states and moments, and its history supplies a directly
 * summed spectrum, which must agree with the one rebuilt from the input spectrum and the boundary
 * terms. Further tests cover the first hop, the validity of the moments over long runs and the
 * refusal of bad settings.
 */
import { describe, expect, test } from 'vitest';
import { createBroadbandModalResponse, modalTransition, type ResponseShell } from '#engine';
import { symmetricPositiveSemidefinite } from '../contracts/momentMatrix';

const SAMPLE_RATE = 4000;
const shells: ResponseShell[] = [
  { naturalFrequencyHz: 200, qualityFactor: 12 },
  { naturalFrequencyHz: 310, qualityFactor: 9 },
  { naturalFrequencyHz: 317, qualityFactor: 20 },
];

/** Both channels of some lively sound. */
const sound = (length: number) =>
  [0, 1].map((channel) =>
    Float64Array.from(
      { length },
      (_, n) => Math.sin(0.31 * n + channel) * Math.cos(0.0007 * n * n) + 0.3 * Math.sin(0.5 * n),
    ),
  );

/**
 * The cavity by its definition: every shell stepped on its own through fractions of each sample, and the moments as
 * plain sums over all of them.
 */
function simulate(channels: Float64Array[], exposureSeconds: number) {
  // At 4000 samples a second a fraction lasts 1/160000 s, or 6.25 µs.
  const fractions = 40;
  const time = 1 / SAMPLE_RATE / fractions;
  const steps = shells.map(({ naturalFrequencyHz, qualityFactor }) => {
    const angular = 2 * Math.PI * naturalFrequencyHz;
    // Half a step to where a fraction is observed, and half a step on.
    return modalTransition(angular, angular / qualityFactor, time / 2);
  });
  // One pair of pressure and velocity for each shell of each channel, all starting at rest.
  const states = channels.map(() => shells.map(() => [0, 0] as [number, number]));
  const history = channels.map(() => shells.map(() => [] as [number, number][]));
  const moments = [0, 1].map(() => shells.map(() => shells.map(() => 0)));
  const decay = Math.exp(-time / exposureSeconds);
  // Moves every shell of one channel by half a fraction, with the input held constant.
  const advance = (input: number, channel: number) => {
    for (const [shell, [f00, f01, f10, f11, b0, b1]] of steps.entries()) {
      const [p, r] = states[channel]![shell]!;
      states[channel]![shell] = [f00 * p + f01 * r + b0 * input, f10 * p + f11 * r + b1 * input];
    }
  };
  for (let n = 0; n < channels[0]!.length; n++) {
    // Recorded before the sample acts, so entry n is the state at the start of sample n, the
    // convention the spectrum test relies on.
    for (const [channel] of channels.entries())
      for (const [shell, state] of states[channel]!.entries()) history[channel]![shell]!.push(state);
    for (let fraction = 0; fraction < fractions; fraction++) {
      // Half a step before the observation and half after it put each product at the middle of its
      // fraction.
      for (const [channel, samples] of channels.entries()) advance(samples[n]!, channel);
      for (const [component, matrix] of moments.entries())
        for (const [i, row] of matrix.entries())
          for (const j of row.keys()) {
            const products = states.map((state) => state[i]![component]! * state[j]![component]!);
            const mean = products.reduce((sum, product) => sum + product, 0) / channels.length;
            // The old sum fades over the whole fraction, but the new product was seen at its
            // middle and fades over half of it, hence the square root.
            row[j] = row[j]! * decay + (mean * time * Math.sqrt(decay)) / exposureSeconds;
          }
      for (const [channel, samples] of channels.entries()) advance(samples[n]!, channel);
    }
  }
  return { states, history, moments };
}

describe.each([
  ['mostly reconstructed from the present state', 0.05],
  ['partly watched sample by sample, where that would be inexact', 1 / ((2 * Math.PI * 200) / 12)],
])('moments %s', (_case, exposureSeconds) => {
  test.each([1, 2])('are those of the definition, with %i channels', (channelCount) => {
    const channels = sound(1200).slice(0, channelCount);
    const response = createBroadbandModalResponse({
      shells,
      sampleRate: SAMPLE_RATE,
      channelCount,
      exposureSeconds,
    });
    // However the samples are cut into blocks.
    for (const [from, to] of [
      [0, 7],
      [7, 700],
      [700, 1200],
    ] as const)
      response.advance(channels.map((samples) => samples.subarray(from, to)));
    const { pressure, velocity, pressureMoments, velocityMoments, observationDiagnostics } = response.read();
    expect(observationDiagnostics.directPairs > 0).toBe(exposureSeconds !== 0.05);
    const { states, moments } = simulate(channels, exposureSeconds);
    // States lie channel after channel with three shells each, so shell 1 of channel 1 is at index
    // 4.
    for (const [channel, state] of states.entries())
      for (const [shell, [p, r]] of state.entries()) {
        expect(pressure[channel * 3 + shell]).toBeCloseTo(p, 10);
        expect(velocity[channel * 3 + shell]).toBeCloseTo(r, 10);
      }
    // The moment matrices are flat, row by row: place 5 is row 1, column 2.
    for (const [index, matrix] of [pressureMoments, velocityMoments].entries())
      for (const [place, moment] of matrix.entries())
        expect(moment).toBeCloseTo(moments[index]![Math.floor(place / 3)]![place % 3]!, 6);
  });
});

test('the spectrum of every shell can be rebuilt from the input and the ends of the frame', () => {
  // 3072 is six hops of 512, so the last frame ends exactly with the input.
  const channels = sound(3072);
  const response = createBroadbandModalResponse({ shells, sampleRate: SAMPLE_RATE, channelCount: 2 });
  response.advance(channels);
  const { frameEndSample, frameSize, transitions, inputSpectrum, boundaryDelta } = response.read().spectral;
  expect(frameEndSample).toBe(3072);
  // The exposure affects only the moments, not the history used here.
  const { history } = simulate(channels, 0.05);
  for (const [channel, shell, bin] of [
    [0, 0, 3],
    [1, 1, 160],
    [1, 2, 1024],
  ] as const) {
    const angle = (2 * Math.PI * bin) / frameSize;
    let [real, imaginary] = [0, 0];
    // The spectrum by plain summation over the pressures at the start of each sample in the frame.
    for (let n = 0; n < frameSize; n++) {
      const [p] = history[channel]![shell]![frameEndSample - frameSize + n]!;
      real += p * Math.cos(angle * n);
      imaginary -= p * Math.sin(angle * n);
    }
    // (z − F)·Y = b·X − z·Δ, solved for the pressure.
    const [f00, f01, f10, f11, b0, b1] = transitions.subarray(6 * shell, 6 * shell + 6);
    const z = [Math.cos(angle), Math.sin(angle)] as const;
    // Each channel has frameSize / 2 + 1 bins, and each bin a real and an imaginary part, hence
    // the factor 2.
    const place = 2 * (channel * (frameSize / 2 + 1) + bin);
    const row = 2 * (channel * 3 + shell);
    // The product of two complex numbers given as real and imaginary parts.
    const times = (a: readonly number[], b: readonly number[]) =>
      [a[0]! * b[0]! - a[1]! * b[1]!, a[0]! * b[1]! + a[1]! * b[0]!] as const;
    // The right-hand side of one row of the equation; gain and delta are real, so both parts scale
    // alike.
    const source = (gain: number, delta: number) =>
      [gain * inputSpectrum[place]! - z[0] * delta, gain * inputSpectrum[place + 1]! - z[1] * delta] as const;
    const forPressure = source(b0!, boundaryDelta[row]!);
    const forVelocity = source(b1!, boundaryDelta[row + 1]!);
    const [zf00, zf11] = [f00!, f11!].map((f) => [z[0] - f, z[1]] as const);
    const square = times(zf00!, zf11!);
    // The product of the off-diagonal terms is real and so changes only the real part.
    const determinant = [square[0] - f01! * f10!, square[1]] as const;
    // Cramer's rule for the pressure: (z − f11) times its own source plus f01 times the velocity's
    // source, over the determinant.
    const first = times(zf11!, forPressure);
    const numerator = [first[0] + f01! * forVelocity[0], first[1] + f01! * forVelocity[1]] as const;
    const size = determinant[0] ** 2 + determinant[1] ** 2;
    // Division is done by multiplying with the conjugate over the squared size.
    const rebuilt = times(numerator, [determinant[0] / size, -determinant[1] / size]);
    expect(rebuilt[0]).toBeCloseTo(real, 7);
    expect(rebuilt[1]).toBeCloseTo(imaginary, 7);
  }
});

test('a spectrum appears with the first whole hop', () => {
  const response = createBroadbandModalResponse({ shells, sampleRate: SAMPLE_RATE });
  // One sample short of a hop, so nothing may show yet.
  response.advance([new Float32Array(511).fill(1)]);
  const before = response.read();
  expect(before.spectral.frameEndSample).toBe(0);
  expect(before.spectral.inputSpectrum.every((value) => value === 0)).toBe(true);
  response.advance([Float32Array.of(1)]);
  const { pressure, spectral } = response.read();
  // The 512 ones sum to 512 in bin 0, as the rest of the frame is still zero.
  expect([spectral.frameEndSample, spectral.inputSpectrum[0]]).toEqual([512, 512]);
  // Pressures sit at the even places. The shells started from rest, so the change across the frame
  // equals their present pressure.
  expect([0, 2, 4].map((index) => spectral.boundaryDelta[index])).toEqual([...pressure]);
});

// Rounding makes moments impossible where almost nothing moves; the analysis must outlive all of it.
test.each<[string, (n: number) => number]>([
  ['two minutes of silence after a sound', (n) => (n < 400 ? Math.sin(0.3 * n) : 0)],
  ['a sample value that never changes', () => 0.7],
  ['a tone far below every shell', (n) => Math.sin((2 * Math.PI * 0.3 * n) / SAMPLE_RATE)],
])('moments stay possible through %s', (_case, sample) => {
  // A quality of f / 8 gives every shell the same damping, 2π · 8 per second, and 200 and 200.5 Hz
  // are nearly the same shell, so their moments are almost dependent and rounding matters most.
  const close = [200, 200.5, 210, 400, 410, 700].map((naturalFrequencyHz) => ({
    naturalFrequencyHz,
    qualityFactor: naturalFrequencyHz / 8,
  }));
  const response = createBroadbandModalResponse({ shells: close, sampleRate: SAMPLE_RATE });
  // 480000 samples in 960 blocks, with both matrices checked after each block, not just at the
  // end.
  for (let from = 0; from < 120 * SAMPLE_RATE; from += 500) {
    response.advance([Float64Array.from({ length: 500 }, (_, index) => sample(from + index))]);
    const { pressureMoments, velocityMoments } = response.read();
    expect(symmetricPositiveSemidefinite(pressureMoments, close.length)).toBe(true);
    expect(symmetricPositiveSemidefinite(velocityMoments, close.length)).toBe(true);
  }
});

// Each case spoils one setting just past its limit: 0.9 of a sample, no shell at all, 2001 Hz
// against a limit of 2000, and 0.49 against 0.5.
test.each<[string, object, string]>([
  ['an exposure shorter than a sample', { exposureSeconds: 0.9 / SAMPLE_RATE }, 'exposure must span'],
  ['no shells', { shells: [] }, 'nonempty shell atlas'],
  [
    'a shell above half the sample rate',
    { shells: [{ naturalFrequencyHz: 2001, qualityFactor: 1 }] },
    'Nyquist',
  ],
  [
    'a shell that does not ring',
    { shells: [{ naturalFrequencyHz: 100, qualityFactor: 0.49 }] },
    'at least 0.5',
  ],
])('refuses %s', (_case, change, message) => {
  expect(() => createBroadbandModalResponse({ shells, sampleRate: SAMPLE_RATE, ...change })).toThrow(message);
});
