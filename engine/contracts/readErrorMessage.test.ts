/*
 * Checks that whatever was thrown reads as text that is not empty, even an object without a
 * prototype, whose conversion to a string throws.
 */
import { expect, test } from 'vitest';
import { readErrorMessage } from '#engine';

test.each([
  [new RangeError('too far'), 'too far'],
  [new TypeError(''), 'TypeError'],
  ['plain text', 'plain text'],
  ['', 'Unknown error'],
  [null, 'Unknown error'],
  [undefined, 'Unknown error'],
  [0, '0'],
  [false, 'false'],
  [{ toString: () => '' }, 'Unknown error'],
  [Object.create(null), 'Unknown error'],
])('%o reads as "%s"', (error, text) => {
  expect(readErrorMessage(error)).toBe(text);
});
