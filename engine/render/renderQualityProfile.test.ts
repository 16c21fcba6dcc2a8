/*
 * Follows render settings from loose input to a finished profile and its key. Options go through
 * the resolver, while records from elsewhere go through the normaliser, and the two treat target
 * rates differently. The remaining cases cover overrides, the rates and names derived from a
 * profile, and the corrections for small sample budgets.
 */
import { expect, test } from 'vitest';
import {
  applyRenderProfilePostProcessOverrides,
  buildRenderQualityProfileKey,
  describePerformanceProfile,
  normalizePerformanceProfile,
  normalizePerformanceTargetFps,
  normalizePersistedPerformanceProfile,
  normalizeRenderQualityProfile,
  type RenderQualityProfileOptions,
  readRenderProfileTargetFps,
  resolveLowStepBloomGuard,
  resolveOutputDisplayFrameRate,
  resolveRenderQualityProfile,
  resolveStepCompensation,
} from '#engine';

test('profiles and target rates are read tolerantly', () => {
  // Matching is case-sensitive, so 'Auto' falls back to the default.
  expect(['auto', 'Auto', 'none', null].map(normalizePerformanceProfile)).toEqual([
    'auto',
    'max-quality',
    'max-quality',
    'max-quality',
  ]);
  expect(['none', 'custom'].map(normalizePersistedPerformanceProfile)).toEqual(['max-quality', 'custom']);
  // Rounding comes before clamping: 23.4 becomes 23 and then 24. Infinity and numeric text take
  // the default of 60, not a bound.
  expect(
    [23.4, 59.5, 1000, Number.NaN, Number.POSITIVE_INFINITY, '90'].map(normalizePerformanceTargetFps),
  ).toEqual([24, 60, 240, 60, 60, 60]);
});

// A profile's key spells out all of it, so it stands for the whole record here.
test.each<[RenderQualityProfileOptions, string]>([
  [{}, 'max-quality:240:no-startup:preview:no-traa:bloom:normal-output'],
  [{ qualityPreset: 'auto', targetFps: 90 }, 'auto:60:32:preview:no-traa:bloom:normal-output'],
  [{ qualityPreset: 'custom' }, 'custom:60:32:preview:no-traa:bloom:normal-output'],
  [
    { qualityPreset: 'custom', targetFps: 300, renderContext: 'external-output' },
    'custom:240:32:external-output:no-traa:bloom:normal-output',
  ],
  [
    { traaEnabled: true, renderContext: 'External-Output' },
    'max-quality:240:no-startup:preview:traa:bloom:normal-output',
  ],
  [
    { traaEnabled: true, postProcessOverrides: {} },
    'max-quality:240:no-startup:preview:no-traa:bloom:normal-output',
  ],
  [
    { postProcessOverrides: { bloomAllowed: false, carrierTruthEnabled: true } },
    'max-quality:240:no-startup:preview:no-traa:no-bloom:carrier-truth',
  ],
])('%o resolves to %s', (options, key) => {
  // Only custom follows the requested rate, so auto with 90 gives 60. An empty
  // postProcessOverrides object still replaces the loose switches, which is why traaEnabled beside
  // it has no effect.
  expect(buildRenderQualityProfileKey(resolveRenderQualityProfile(options))).toBe(key);
});

// Unlike the resolver, reading a record keeps auto's own rate of 90. Max quality discards both the
// stored rate and the startup steps. Adaptive steps are clamped, 8 to 16 and 200 to 192. Flags
// must be real booleans to leave their defaults: 'yes' doesn't turn traa on, and 0 doesn't turn
// bloom off.
test.each<[unknown, string]>([
  [null, 'max-quality:240:no-startup:preview:no-traa:bloom:normal-output'],
  [
    { qualityPreset: 'none', targetFps: 30, startupRaymarchSteps: 20 },
    'max-quality:240:no-startup:preview:no-traa:bloom:normal-output',
  ],
  [{ qualityPreset: 'auto', targetFps: 90 }, 'auto:90:32:preview:no-traa:bloom:normal-output'],
  [
    { qualityPreset: 'custom', targetFps: 90.5, startupRaymarchSteps: 8, traaEnabled: 'yes' },
    'custom:91:16:preview:no-traa:bloom:normal-output',
  ],
  [
    { qualityPreset: 'custom', targetFps: 30, startupRaymarchSteps: 200, bloomAllowed: 0 },
    'custom:30:192:preview:no-traa:bloom:normal-output',
  ],
])('%o received from elsewhere reads as %s', (value, key) => {
  expect(buildRenderQualityProfileKey(value)).toBe(key);
  // The key for null comes from the default profile, so the key alone can't show that no record
  // was read.
  expect(normalizeRenderQualityProfile(value) === null).toBe(value === null);
});

test('overrides without a single flag leave the very same profile', () => {
  const profile = resolveRenderQualityProfile();
  // Identity matters here: 'yes' is no boolean, so no flags remain and the profile isn't copied.
  expect(applyRenderProfilePostProcessOverrides(profile, { traaEnabled: 'yes' })).toBe(profile);
  expect(applyRenderProfilePostProcessOverrides(null, { traaEnabled: true })).toBeNull();
});

test('rates and names for people and for output windows', () => {
  const custom = { qualityPreset: 'custom', targetFps: 144 };
  // Reading a rate doesn't round it, so 90.5 gives null rather than 91.
  expect([custom, { targetFps: 90.5 }, null].map(readRenderProfileTargetFps)).toEqual([144, null, null]);
  // The max quality profile carries a target of 240, yet an output window paints at 60.
  expect([custom, resolveRenderQualityProfile(), null].map(resolveOutputDisplayFrameRate)).toEqual([
    144, 60, 60,
  ]);
  expect([describePerformanceProfile('custom', 29.6), describePerformanceProfile('custom')]).toEqual([
    'Custom 30 FPS target',
    'Custom',
  ]);
  // The arrow keeps map's index from being passed as targetFps.
  expect(['auto', null].map((profile) => describePerformanceProfile(profile))).toEqual([
    'Auto',
    'Max Quality',
  ]);
});

// At 28 samples the ratio 96 / 28 to the power 0.18 is about 1.25, capped at 1.08, and the guard
// is (40 - 28) / 24 = 0.5. An undefined budget counts as one sample, so both results reach their
// limits.
test.each([
  [16, 1.08, 1],
  [28, 1.08, 0.5],
  [63, 1.0788, 0],
  [70, 1.0585, 0],
  [96, 1, 0],
  [undefined, 1.08, 1],
])('a budget of %s samples is brightened by %f and holds bloom back by %f', (steps, compensation, guard) => {
  expect(resolveStepCompensation(steps)).toBeCloseTo(compensation, 4);
  expect(resolveLowStepBloomGuard(steps)).toBe(guard);
});
