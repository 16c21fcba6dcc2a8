/*
 * Checks which device id and processing flags are requested for each kind of input.
 */
import { expect, test } from 'vitest';
import { buildLiveInputConstraints } from '#engine';

/**
 * The flags are mixed, so that passing them on can't be mistaken for switching them all on or off.
 */
const settings = { echoCancellation: true, noiseSuppression: false, autoGainControl: true };
const off = { echoCancellation: false, noiseSuppression: false, autoGainControl: false };

test.each([
  ['live', 'a1', { deviceId: { exact: 'a1' }, ...settings }],
  ['live', 'default', settings],
  ['live', null, settings],
  ['system', 'a1', { deviceId: { exact: 'a1' }, ...off }],
  ['system', null, off],
])('a "%s" device with the id %j is asked for as %j', (kind, deviceId, audio) => {
  expect(buildLiveInputConstraints(kind, deviceId, settings)).toEqual({ audio });
});
