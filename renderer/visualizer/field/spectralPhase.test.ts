/*
 * Checks the pitch circle on the CPU: how frequencies fold into one octave, which mode sets the
 * direction, and how bright the palette is.
 */
import { expect, test } from 'vitest';
import { spectralPaletteColor } from './spectralPalette';
import { lowestModeSpectralDirection, spectralOctavePhase } from './spectralPhase';

test('octaves share a place on the pitch circle', () => {
  const phases = [440, 880, 440 * Math.SQRT2, 220 * Math.SQRT2, 0, -5, Number.NaN].map((hz) =>
    spectralOctavePhase(hz),
  );
  [0, 0, 0.5, 0.5, 0, 0, 0].forEach((phase, at) => {
    expect(phases[at]).toBeCloseTo(phase, 12);
  });
});

test('the lowest mode gives the direction, by its response where it has one', () => {
  expect(lowestModeSpectralDirection([])).toEqual([1, 0]);
  // The second mode's response frequency hides its 100 Hz, so about 523 Hz is the lowest: a
  // quarter octave above 440 Hz, hence a quarter turn.
  const [x, y] = lowestModeSpectralDirection([
    { naturalFrequencyHz: 600 },
    { responseFrequencyHz: 440 * 2 ** 0.25, naturalFrequencyHz: 100 },
  ]);
  expect([x, y]).toEqual([expect.closeTo(0, 12), expect.closeTo(1, 12)]);
});

test('every pitch has a colour of the same luminance', () => {
  for (let turn = 0; turn < 1; turn += 1 / 24) {
    const [r, g, b] = spectralPaletteColor([Math.cos(2 * Math.PI * turn), Math.sin(2 * Math.PI * turn)]);
    // These Rec. 709 weights give luminance only for linear colour.
    expect(0.2126 * r + 0.7152 * g + 0.0722 * b).toBeCloseTo(1, 6);
  }
});
