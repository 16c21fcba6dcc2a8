/*
 * Sends a MIDI value through a performer target's mapping and back out again. The way in is
 * `read`, the way out `readMappedMidiValue`, and both get the same mapping, so a change to one
 * direction alone shows up here.
 */
import { expect, test } from 'vitest';
import { normalizeMapping, PERFORMER_AUTOMATION_DEFINITION_BY_KEY } from '#shared';
import { mapMidiValueToControlValue } from './midiValueMapping';
import { readMappedMidiValue } from './performerMidiCommands';

const read = (key: string, value: number, more: object = {}, currentValue?: unknown) => {
  const mapping = normalizeMapping({ channel: 1, controller: 1, key, ...more })!;
  const definition = PERFORMER_AUTOMATION_DEFINITION_BY_KEY.get(key)!;
  const result = mapMidiValueToControlValue(definition, mapping, { value }, currentValue);
  // A failure's reason takes the place of the value, so refusals fit the same table as results.
  return { mapping, value: result.ok ? result.value : result.reason };
};

// `sent` falls back to the incoming position when left out, but a null stays null. The three
// presets share 128 positions: 42 / 128 * 3 is 0.98, the first, and 43 gives 1.01, the second.
test.each<[key: string, midiValue: number, value: unknown, sent?: number | null, more?: object]>([
  ['bloomEnabled', 63, false, 0],
  ['bloomEnabled', 64, true, 127],
  ['bloomEnabled', 99, false, 0, { threshold: 100 }],
  ['renderQualityPreset', 42, 'auto', 21],
  ['renderQualityPreset', 43, 'custom', 64],
  ['renderQualityPreset', 127, 'max-quality', 107],
  ['bloomRadius', 127, 1],
  ['presetRecall', 127, 128],
  ['presetRecall', 64, 65, 64],
  ['cameraOrbitAzimuth', 64, 0],
  ['cameraOrbitAzimuth', 0, -180],
  ['rotationSpeed', 32, -6],
  ['bloomStrength', 0, 2, 0, { min: 2, max: 1 }],
  ['volumeColor', 64, 'missing-current-value', null],
])(
  '%s at %i is %s, and goes back to the same place',
  (key, midiValue, value, sent = midiValue, more = {}) => {
    const result = read(key, midiValue, more);
    expect(result.value).toBe(value);
    expect(readMappedMidiValue(result.mapping, result.value)).toBe(sent);
  },
);

test('a colour turns by one of its parts', () => {
  const { mapping, value } = read('volumeColor', 64, {}, '#ff0000');
  expect(value).toBe('#00ffff');
  expect(readMappedMidiValue(mapping, value)).toBe(64);
});
