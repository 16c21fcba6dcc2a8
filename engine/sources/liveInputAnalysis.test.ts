/*
 * Checks how analysis settings are cleaned, merged with earlier ones and compared, and which class
 * a device ends up with. The last table follows the order of precedence: loopback kind, the
 * device's own override, the general class, then the label.
 */
import { expect, test } from 'vitest';
import {
  areLiveInputAnalysisSettingsEqual,
  normalizeLiveInputAnalysisOverrides,
  normalizeLiveInputAnalysisSettings,
  resolveLiveInputAnalysisClass,
} from '#engine';

test('only overrides that name a device and a class are kept', () => {
  const given = { '': 'line-feed', a: 'auto', b: 'loud', c: 'acoustic-mic' };
  expect(normalizeLiveInputAnalysisOverrides(given)).toEqual({ c: 'acoustic-mic' });
  expect(normalizeLiveInputAnalysisOverrides(['line-feed'])).toEqual({});
  // JSON.parse makes "__proto__" an ordinary own key, where an object literal would set the
  // prototype; the cleaned record must keep it as a key too.
  const odd = JSON.parse('{"__proto__": "line-feed"}');
  expect(Object.keys(normalizeLiveInputAnalysisOverrides(odd))).toEqual(['__proto__']);
});

test('missing settings keep the previous ones, and an empty record of overrides clears them', () => {
  const previous = {
    analysisClass: 'line-feed',
    acousticIntent: 'vocal',
    overrides: { a: 'line-feed' },
  } as const;
  // Null counts as missing and falls back to the previous overrides, whereas an empty record is a
  // value.
  expect(normalizeLiveInputAnalysisSettings({ overrides: null }, previous)).toEqual(previous);
  const cleared = normalizeLiveInputAnalysisSettings({ overrides: {} }, previous);
  expect(cleared).toEqual({ ...previous, overrides: {} });
  expect(areLiveInputAnalysisSettingsEqual(cleared, previous)).toBe(false);
  expect(areLiveInputAnalysisSettingsEqual({ overrides: {} }, null)).toBe(true);
});

test.each([
  [{ liveInputDeviceKind: 'system', analysisClass: 'acoustic-mic' }, 'line-feed'],
  [{ overrides: { a: 'acoustic-mic' }, analysisClass: 'line-feed' }, 'acoustic-mic'],
  [{ overrides: { b: 'acoustic-mic' }, analysisClass: 'line-feed' }, 'line-feed'],
  [{ selectedDeviceLabel: '  BlackHole 2ch ' }, 'line-feed'],
  [{ selectedDeviceLabel: 'BlackHole', analysisClass: 'acoustic-mic' }, 'acoustic-mic'],
  [{ selectedDeviceLabel: '' }, 'acoustic-mic'],
])('device "a" with %j is analysed as "%s"', (input, expected) => {
  // The row is spread last, so its device kind replaces "live".
  expect(
    resolveLiveInputAnalysisClass({ liveInputDeviceKind: 'live', selectedDeviceId: 'a', ...input }),
  ).toBe(expected);
});
