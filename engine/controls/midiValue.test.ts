/*
 * Checks how a controller's travel from 0 to 127 becomes a number, a mapping match or a colour.
 * The tests call stateless engine functions and compare exactly, except where colours pass through
 * floating-point division and need a tolerance.
 */
import { expect, test } from 'vitest';
import {
  hsbToRgb,
  matchesMidiMapping,
  rgbToHsb,
  roundMidiValue,
  scaleMidiValueToRange,
  setColorComponentFromMidi,
} from '#engine';

// The centre leaves 64 steps below and 63 above, so 96 in -12 to 12 is 32/63 of 12. A range
// starting at 0 doesn't span zero and scales straight, giving 64/127.
test.each([
  [0, -1, 1, -1],
  [32, -1, 1, -0.5],
  [64, -1, 1, 0],
  [127, -1, 1, 1],
  [96, -12, 12, (32 / 63) * 12],
  [64, 0, 1, 64 / 127],
  [200, 0, 10, 10],
  [-5, 0, 10, 0],
  [90, 2, 2, 2],
])('%i in %f to %f is %f', (value, min, max, expected) => {
  expect(scaleMidiValueToRange(value, min, max)).toBe(expected);
});

test('a message belongs to a mapping by controller, channel and, where both name one, input', () => {
  const mapping = { inputId: 'pads', channel: 1, controller: 7 };
  const message = { type: 'controlchange', inputId: 'pads' as string | null, channel: 1, controller: 7 };
  for (const [change, expected] of [
    [{}, true],
    [{ inputId: null }, true],
    [{ inputId: 'keys' }, false],
    [{ channel: 2 }, false],
    [{ type: 'programchange' }, false],
  ] as const) {
    expect(matchesMidiMapping(mapping, { ...message, ...change })).toBe(expected);
  }
  expect(matchesMidiMapping({ ...mapping, inputId: null, channel: '1' }, message)).toBe(true);
  expect(matchesMidiMapping(null, message)).toBe(false);
});

test('colours keep to the same place through hue, saturation and brightness', () => {
  expect(rgbToHsb([0, 0, 1]).hue).toBeCloseTo(2 / 3, 12);
  expect(rgbToHsb([1, 0, 1]).hue).toBeCloseTo(5 / 6, 12);
  expect(rgbToHsb([0.5, 0.5, 0.5])).toEqual({ hue: 0, saturation: 0, brightness: 0.5 });
  // One colour for each sixth of the hue circle, so each row of the table in hsbToRgb is used; the
  // last one starts from a negative sextant that has to wrap.
  for (const color of [
    [1, 0.2, 0],
    [0.4, 0.9, 0.1],
    [0.1, 0.3, 0.2],
    [0, 0.5, 1],
    [0.6, 0, 0.7],
    [0.9, 0, 0.3],
  ] as const) {
    const [red, green, blue] = hsbToRgb(rgbToHsb(color));
    expect(
      [red - color[0], green - color[1], blue - color[2]].every((error) => Math.abs(error) < 1e-12),
    ).toBe(true);
  }
});

// Hue divides by 128, so 64 is half a turn and 127 stops short of red at #ff000c. Grey reads as
// hue 0, so full saturation turns it red. The component is checked before the value, hence the
// reason given for 'warmth' with null.
test.each([
  ['hue', 64, '#ff0000', '#00ffff'],
  ['hue', 64, ' #FF0000 ', '#00ffff'],
  ['hue', 127, '#ff0000', '#ff000c'],
  ['hue', 90, '#808080', '#808080'],
  ['saturation', 127, '#808080', '#800000'],
  ['brightness', 0, '#12ab9f', '#000000'],
  ['hue', 1, '#f00', 'invalid-current-color'],
  ['hue', 1, null, 'missing-current-value'],
  ['warmth', 1, null, 'invalid-color-component'],
])('%s %i turns %s into %s', (colorComponent, value, currentValue, expected) => {
  const result = setColorComponentFromMidi({ colorComponent }, value, currentValue);
  expect(result.ok ? result.value : result.reason).toBe(expected);
});

test('feedback to a controller is a whole value that it knows', () => {
  expect([-3, 300, 63.5].map(roundMidiValue)).toEqual([0, 127, 64]);
});
