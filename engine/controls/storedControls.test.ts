/*
 * Follows stored controls both ways: records of each version are read into values and explicit
 * keys, and explicit values are written back as version 6. Reading migrates first, then checks
 * type, range and known words control by control, so one bad value costs only itself. The last
 * test covers the other reader, which fills in defaults instead of leaving keys out.
 */
import { expect, test } from 'vitest';
import {
  CONTROL_DEFINITIONS,
  getDefaultControlValues,
  isDefaultControlValue,
  migrateLegacyControls,
  readPersistedControls,
  resolveStoredControlValues,
  serializePersistedControls,
} from '#engine';

// Version 5 turns a sensitivity of 0.39 into 0.39 / 0.78 = 0.5. A bias key folds all three bloom
// controls, even if absent, while without one only stored keys fold, at bias 1: 1 * (1 - 0.2) =
// 0.8. Unversioned records lose values equal to a current or legacy default, such as 1.02 for
// bloomStrength. Version 7 and the text '6' count as unversioned, so their nested controls are
// never looked into.
test.each<[string, unknown, Record<string, unknown>]>([
  [
    'today',
    { version: 6, controls: { densityGain: 9, colorMode: 'spectral' } },
    { densityGain: 4, colorMode: 'spectral' },
  ],
  [
    'today, with values of the wrong kind',
    { version: 6, controls: { densityGain: '3', bloomEnabled: 1 } },
    {},
  ],
  ['today, with a diagnostic', { version: 6, controls: { auditEnabled: true } }, {}],
  [
    'today, with words that only another version knows',
    { version: 6, controls: { boundaryMode: 'open', colorMode: 'chromesthesia', volumeColor: 'lab(1 2 3)' } },
    {},
  ],
  ['version 5', { version: 5, controls: { beatSensitivity: 0.39 } }, { motionAmount: 0.5 }],
  [
    'version 4, with a bloom bias alone',
    { version: 4, controls: { bloomResponseBias: 0 } },
    { bloomStrength: 1.05, bloomRadius: 0.18, bloomThreshold: 0.25 },
  ],
  ['version 3, without a bias', { version: 3, controls: { bloomStrength: 1 } }, { bloomStrength: 0.8 }],
  ['version 2', { version: 2, controls: { pulseEnabled: false } }, { motionAmount: 0 }],
  [
    'no version',
    { rotationAudioAmount: 1.5, bloomStrength: 1.02, colorMode: 'chromesthesia', densityGain: 3.5 },
    { motionAmount: 1.5 },
  ],
  ['no version, the pulse off', { beatSensitivity: 0.39, pulseEnabled: false }, { motionAmount: 0 }],
  [
    'no version, older names',
    {
      liveInputProfile: 'voice-tone',
      customFrameBudgetFps: 300,
      renderQualityPreset: 'custom',
      contourSharpness: 2,
    },
    { liveInputAcousticIntent: 'vocal', customTargetFps: 240, renderQualityPreset: 'custom' },
  ],
  ['a version to come', { version: 7, controls: { densityGain: 1 } }, {}],
  ['a version as text', { version: '6', controls: { densityGain: 1 } }, {}],
  ['a version without controls', { version: 6, controls: [1] }, {}],
  ['a list', [{ densityGain: 1 }], {}],
  ['nothing', null, {}],
])('settings of %s are read', (_form, record, controls) => {
  const before = structuredClone(record);
  const read = readPersistedControls(record);
  expect(read.controls).toEqual(controls);
  expect([...read.explicitKeys].sort()).toEqual(Object.keys(controls).sort());
  // Migrations delete and rewrite keys, so they must work on a copy and leave the caller's record
  // as it was.
  expect(record).toEqual(before);
});

test('only what was set is written, in table order and in range', () => {
  const explicitKeys = new Set([
    'customTargetFps',
    'auditEnabled',
    'surfaceColor',
    'renderQualityPreset',
    'densityGain',
  ]);
  // An explicit key alone is enough for customTargetFps, whose normalizer turns the missing value
  // into 60. The number for surfaceColor fails the type check, auditEnabled is a diagnostic, and
  // bloomRadius isn't explicit.
  const values = {
    renderQualityPreset: 'none',
    densityGain: 9,
    surfaceColor: 5,
    auditEnabled: true,
    bloomRadius: 1,
  };
  const written = serializePersistedControls(values, CONTROL_DEFINITIONS, { explicitKeys });
  expect(JSON.stringify(written)).toBe(
    '{"version":6,"controls":{"densityGain":4,"renderQualityPreset":"max-quality","customTargetFps":60}}',
  );
  expect(serializePersistedControls(values).controls).toEqual({});
});

// Values are clamped before comparing, so 99 counts as 4, not 3.5. A diagnostic is never reported
// as default, even when it equals its default.
test.each([
  ['colorMode', 'spectral', true],
  ['densityGain', 3.5, true],
  ['densityGain', 99, false],
  ['densityGain', '3.5', false],
  ['auditEnabled', false, false],
  ['unknown', undefined, false],
])('whether %s at %s is its default: %s', (key, value, expected) => {
  expect(isDefaultControlValue(key, value)).toBe(expected);
});

test('stored values are laid over every default', () => {
  const stored = {
    liveInputProfile: 'voice-tone',
    bloomStrength: 1.02,
    bloomRadius: Number.NaN,
    auditEnabled: true,
    boundaryMode: 'open',
  };
  // Unlike readPersistedControls, this keeps a bloomStrength of 1.02, since it doesn't ask whether
  // anyone chose it. NaN, the unknown word and the diagnostic fall back to their defaults.
  expect(resolveStoredControlValues(stored)).toEqual({
    ...getDefaultControlValues(),
    liveInputAcousticIntent: 'vocal',
    bloomStrength: 1.02,
  });
  expect(resolveStoredControlValues('nonsense')).toEqual(getDefaultControlValues());
  expect(migrateLegacyControls('nonsense')).toBe('nonsense');
});
