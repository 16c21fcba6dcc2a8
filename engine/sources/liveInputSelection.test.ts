/*
 * Feeds raw values to the selection normalizer and its result to the native capture guard.
 */
import { expect, test } from 'vitest';
import { isNativeCaptureSelection, normalizeLiveInputSelection } from '#engine';

// A label past 512 characters is only blanked, while a bad device id or token refuses the whole
// selection. Tokens of 256 characters pass and 257 fail; fields outside the result, such as
// executablePath, are dropped.
test.each([
  [
    { type: 'device', deviceId: 'default', deviceKind: 'odd', label: ' Mic ' },
    { type: 'device', deviceId: 'default', deviceKind: 'live', label: 'Mic' },
  ],
  [
    { type: 'device', deviceKind: 'system', label: 'x'.repeat(513) },
    { type: 'device', deviceId: null, deviceKind: 'system', label: '' },
  ],
  [{ type: 'device', deviceId: 7 }, null],
  [{ type: 'device', deviceId: 'a\0b' }, null],
  [
    { type: 'application', applicationToken: 't'.repeat(256), label: 'Player', executablePath: '/bin/x' },
    { type: 'application', applicationToken: 't'.repeat(256), label: 'Player' },
  ],
  [{ type: 'application', applicationToken: '' }, null],
  [{ type: 'application', applicationToken: 't'.repeat(257) }, null],
  [{ type: 'system' }, { type: 'system', label: '' }],
  [{ type: 'elsewhere' }, null],
  ['system', null],
  [null, null],
])('the selection %j becomes %j', (given, expected) => {
  const selection = normalizeLiveInputSelection(given);
  expect(selection).toEqual(expected);
  // Null has to give false here, as a device does.
  expect(isNativeCaptureSelection(selection)).toBe(selection !== null && selection.type !== 'device');
});
