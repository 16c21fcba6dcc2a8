/*
 * Feeds failures of many shapes to the classifier and checks the code people are told.
 */
import { expect, test } from 'vitest';
import { classifyLiveInputError } from '#engine';

// A known code wins over the message, as the first row shows; "none" and unrecognised failures end
// as "start-failed".
test.each([
  [{ code: 'device-disconnected', message: 'permission' }, 'device-disconnected'],
  [{ code: 'stale-selection' }, 'source-changed'],
  [{ code: 'access-denied' }, 'capture-unavailable'],
  [{ code: 'failed', message: 'Source-Unavailable: gone' }, 'source-changed'],
  [{ name: 'NotAllowedError' }, 'permission-denied'],
  [{ message: 'Requested device not found' }, 'device-missing'],
  [{ name: 'AbortError', message: 'COULD NOT START AUDIO SOURCE' }, 'device-unavailable'],
  [{ code: 'capture-busy', message: 'busy' }, 'start-failed'],
  [{ code: 'none' }, 'start-failed'],
  [undefined, 'start-failed'],
])('%j is told as "%s"', (failure, code) => {
  expect(classifyLiveInputError(failure)).toBe(code);
});
