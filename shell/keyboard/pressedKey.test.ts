import { expect, test } from 'vitest';
import { readKey } from './pressedKey';

test.each([
  ['Cyrillic', 'с', 67, 'c'],
  ['Greek with Shift', 'Ζ', 90, 'z'],
  ['Arabic, two letters on one key', 'لا', 66, 'b'],
  ['Thai with Shift', '(', 90, 'z'],
  ['Caps Lock', 'F', 70, 'f'],
  ['an "é" where others have "w"', 'é', 87, 'é'],
  ['a ";" where others have "z"', ';', 186, ';'],
  ['no letter', 'Enter', 13, 'Enter'],
  ['a made-up event', 'f', 0, 'f'],
])('%s: "%s" is read as it is meant', (_, key, keyCode, expected) => {
  expect(readKey({ key, keyCode })).toBe(expected);
});
