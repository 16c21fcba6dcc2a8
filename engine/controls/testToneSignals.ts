/**
 * Two test tone signals in a frozen table, whose values form the union type.
 */
export const TEST_TONE_SIGNALS = Object.freeze({
  pureSine: 'pure-sine',
  harmonicSeries: 'harmonic-series',
});
export type TestToneSignal = (typeof TEST_TONE_SIGNALS)[keyof typeof TEST_TONE_SIGNALS];
