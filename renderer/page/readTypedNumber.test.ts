/*
 * Checks readTypedNumber against a table of texts, where null stands for anything but one finite
 * number.
 */
import { expect, test } from 'vitest';
import { readTypedNumber } from './readTypedNumber';

// "1,234.5" fails because only non-digits may follow "1,234"; "1e999" matches but becomes
// Infinity.
test.each([
  ['1,5', 1.5],
  [' -0.75 ', -0.75],
  [',5', 0.5],
  ['3,', 3],
  ['1e-7', 1e-7],
  ['7.8abc', 7.8],
  ['1,234.5', null],
  ['1.234.567', null],
  ['1,5 / 0,75 / 3,25', null],
  ['1, 2, 3', null],
  ['1e999', null],
  ['−０．７５', -0.75],
  ['۳٫۵', 3.5],
  ['১২', 12],
  ['𝟡𝟘', 90],
  ['abc', null],
  ['-', null],
  ['', null],
])('what is typed as "%s" is read as %s', (text, number) => {
  expect(readTypedNumber(text)).toBe(number);
});
