/*
 * Runs the bin count over silence, one tone and a sound that fills the spectrum.
 */
import { expect, test } from 'vitest';
import { findSignificantBinCount } from './significantBins';

test('keeps the bins that a sound needs, and those that ring on without one', () => {
  const power = new Float64Array(1024).fill(1);
  const input = new Float32Array(4 * 1028);
  expect(findSignificantBinCount(input, power, 100)).toBe(112);
  // A tone in bin 301 reaches bin 303 through the window.
  input[4 * (301 + 1)] = 1;
  // The last bin reached, 303, times the margin 1.15 is 348.45, which rounds up to 22 groups of
  // 16.
  expect(findSignificantBinCount(input, power, 100)).toBe(352);
  for (let at = 0; at < input.length; at += 8) input[at] = 1;
  expect(findSignificantBinCount(input, power, 100)).toBe(1024);
});
