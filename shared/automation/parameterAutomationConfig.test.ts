/*
 * Merges well-formed and broken changes into automation settings and checks what is kept, clamped,
 * replaced or dropped. The first table starts from a busy configuration, and the later tests read
 * single mappings, learn targets and lists of mappings. Expected values are partly written out and
 * partly built with the same normalizers, so a fault in reading a mapping shows first in the table
 * for mappings.
 */
import { expect, test } from 'vitest';
import {
  DEFAULT_PARAMETER_AUTOMATION_CONFIG as DEFAULTS,
  normalizeParameterAutomationConfig as normalize,
  normalizeLearnTarget,
  normalizeMapping,
  type ParameterAutomationMidiMapping,
  upsertParameterAutomationMidiMapping,
} from '#shared';

/**
 * The cast drops the null that normalizeMapping returns for a bad key or controller, so pass a
 * known key and a controller from 0 to 127.
 */
const map = (controller: number, key: string, more: object = {}) =>
  normalizeMapping({ channel: 1, controller, key, ...more }) as ParameterAutomationMidiMapping;

/**
 * Port 9100, the output host and the persist mode differ from the defaults, so a row can tell a
 * kept value from a fallback. The top-level enabled isn't given because it is derived from the two
 * sections.
 */
const BUSY = normalize({
  persistMode: 'debounced',
  osc: { enabled: true, listenPort: 9100, outputEnabled: true, outputHost: 'desk.local' },
  midi: { enabled: true, selectedOutputId: 'pads', mappings: [map(7, 'densityGain')] },
});

// Missing and unusable values part ways here: a null port keeps 9100, while 'abc' falls back to
// the default 9001.
test.each<[change: unknown, expected: object]>([
  [{}, BUSY],
  [null, BUSY],
  [{ enabled: true }, BUSY],
  [
    { enabled: false },
    {
      ...BUSY,
      enabled: false,
      osc: { ...BUSY.osc, enabled: false },
      midi: { ...BUSY.midi, enabled: false },
    },
  ],
  [{ osc: { listenHost: '0.0.0.0' } }, { osc: { listenHost: '127.0.0.1' } }],
  [{ osc: { listenHost: ' localhost ' } }, { osc: { listenHost: 'localhost' } }],
  [{ osc: { listenPort: 70_000 } }, { osc: { listenPort: 65_535 } }],
  [{ osc: { listenPort: '9200.5' } }, { osc: { listenPort: 9201 } }],
  [{ osc: { listenPort: 'abc' } }, { osc: { listenPort: 9001 } }],
  [{ osc: { listenPort: null } }, { osc: { listenPort: 9100 } }],
  [{ osc: { outputEnabled: 'yes' } }, { osc: { outputEnabled: false, outputHost: 'desk.local' } }],
  [{ osc: { outputHost: ' ' } }, { osc: { outputHost: '127.0.0.1' } }],
  [
    { osc: { feedbackEnabled: true, feedbackHost: 'old', feedbackPort: 5 } },
    { osc: { outputEnabled: true, outputHost: 'old', outputPort: 5 } },
  ],
  [
    { maxDispatchHz: 1000, persistMode: 'Immediate' },
    { maxDispatchHz: 240, persistMode: 'debounced' },
  ],
  [{ maxDispatchHz: 59.5 }, { maxDispatchHz: 60 }],
  [{ midi: { takeoverMode: ' pickup ' } }, { midi: { takeoverMode: 'pickup' } }],
  [{ midi: { takeoverMode: 'Pickup' } }, { midi: { takeoverMode: 'jump' } }],
  [{ midi: { feedbackEnabled: false, selectedOutputId: 'x' } }, { midi: { selectedOutputId: null } }],
  [{ midi: { mappings: null } }, { midi: { mappings: [map(7, 'densityGain')] } }],
  [{ midi: { mappings: [] } }, { midi: { mappings: [] } }],
  [{ midi: { learnTargetKey: 'bloomEnabled' } }, { midi: { learnTargets: [{ key: 'bloomEnabled' }] } }],
])('%j changes only what it names', (change, expected) => {
  // toMatchObject ignores fields that a row leaves out, but compares arrays by length too, so the
  // row with empty mappings does prove that they were cleared.
  expect(normalize(change, BUSY)).toMatchObject(expected);
});

test('without a file the settings are the defaults, and nothing unknown is kept', () => {
  // toEqual also fails on an extra field, which is how the unknown colour is caught.
  expect(normalize({ colour: 'red', osc: [], midi: 3 })).toEqual(DEFAULTS);
});

// A channel of 17 is clamped to 16, but a controller of 128 voids the whole mapping.
test.each<[given: object, expected: object | null]>([
  [{ key: 'volumeColor' }, { mode: 'color', colorComponent: 'hue' }],
  [
    { key: ' densityGain ', mode: 'enum' },
    { key: 'densityGain', mode: 'scalar' },
  ],
  [{ key: 'densityGain', channel: 17 }, { channel: 16 }],
  [
    { key: 'densityGain', threshold: 63.5, max: 2 },
    { threshold: 64, max: 2 },
  ],
  [{ key: 'densityGain', controller: 128 }, null],
  [{ key: 'densityGain', controller: '10' }, null],
  [{ key: 'cameraOrbitXY' }, null],
])('the mapping %j is read as %j', (given, expected) => {
  const mapping = normalizeMapping({ channel: 2, controller: 10, ...given });
  if (expected) expect(mapping).toMatchObject({ inputId: null, ...expected });
  else expect(mapping).toBeNull();
});

test('the mapping learned last wins its source and its target', () => {
  const both = [map(7, 'densityGain'), map(8, 'bloomStrength')];
  // The new mapping shares its target with the first entry and its controller with the second, so
  // both give way.
  expect(upsertParameterAutomationMidiMapping(both, map(8, 'densityGain'))).toEqual([map(8, 'densityGain')]);
  // These don't clash: the first two drive different components of one colour, and the last two
  // listen to different inputs.
  const apart = [
    map(7, 'volumeColor'),
    map(8, 'volumeColor', { colorComponent: 'saturation' }),
    map(8, 'bloomStrength', { inputId: 'pads' }),
  ];
  expect(normalize({ midi: { mappings: apart } }).midi.mappings).toEqual(apart);
});

test('a target to learn keeps what its capture needs', () => {
  expect(
    normalizeLearnTarget({ key: 'volumeColor', colorComponent: 'saturation', captureMode: 'any' }),
  ).toEqual({
    key: 'volumeColor',
    colorComponent: 'saturation',
  });
  const axis = {
    key: 'cameraOrbitElevation',
    captureMode: 'movement',
    excludeMappedKeys: ['cameraOrbitAzimuth', ' cameraOrbitAzimuth ', 'densityGain', 'x'],
  };
  // The padded key is trimmed before duplicates are removed, and 'x' goes because it names no
  // target.
  expect(normalizeLearnTarget(axis)).toEqual({
    ...axis,
    excludeMappedKeys: ['cameraOrbitAzimuth', 'densityGain'],
  });
  expect(normalizeLearnTarget({ key: 'cameraOrbitXY' })).toBeNull();
});
