import { describe, expect, test } from 'vitest';
import { CONTROL_DEFINITIONS } from '#engine';
import {
  canonicalizeOscFloat32,
  createPerformerAutomationOscOutputPacket,
  getAutomatableControlDefinitions,
  isDiscretePerformerAutomationCommand,
  MIDI_LEARN_TARGET_DEFINITIONS,
  normalizeAutomationValue,
  normalizeOscAutomationCommand,
  normalizePerformerOscAutomationCommand,
  type OscArgument,
  PERFORMER_AUTOMATION_DEFINITION_BY_KEY,
  PERFORMER_PARAMETER_AUTOMATION_DEFINITIONS,
} from '#shared';

const f = (value: number): OscArgument => ({ type: 'f', value });
const i = (value: number): OscArgument => ({ type: 'i', value });
const s = (value: string): OscArgument => ({ type: 's', value });

describe('a message', () => {
  test.each<[address: string, args: unknown, expected: unknown]>([
    ['control/densityGain', [f(0.75)], 0.75],
    ['control/densityGain', [f(9)], 4],
    ['control/densityGain', [f(Math.fround(0.1))], 0.1],
    ['control/densityGain', [f(0.123)], 0.123],
    ['control/densityGain', 1.5, 1.5],
    ['control/densityGain', [s('0.5')], 'non-finite-value'],
    ['control/densityGain', [f(Number.NaN)], 'non-finite-value'],
    ['control/densityGain', [], 'invalid-arg-count'],
    ['control/densityGain', [f(1), f(1)], 'invalid-arg-count'],
    ['control/raymarchSteps', [f(100.5)], 101],
    ['control/raymarchSteps', [i(8)], 16],
    ['control/bloomEnabled', [i(2)], true],
    ['control/bloomEnabled', [i(0)], false],
    ['control/bloomEnabled', [1], true],
    ['control/bloomEnabled', [f(1)], 'invalid-boolean-arg'],
    ['control/colorMode', [s('static')], 'static'],
    ['control/colorMode', [s('Static')], 'invalid-enum-value'],
    ['control/colorMode', [i(1)], 'invalid-enum-arg'],
    ['control/volumeColor', [f(1), f(0.5), f(0)], '#ff8000'],
    ['control/volumeColor', [f(2), f(-1), f(0.5)], '#ff0080'],
    ['control/volumeColor', [s('1'), s('0'), s('0')], 'non-finite-value'],
    ['control/outputBackgroundColor', [f(0), f(0), f(0)], 'unknown-key'],
    ['control/cameraLocked', [i(1)], 'unknown-key'],
    ['control/', [f(1)], 'invalid-address'],
    ['control/densityGain/', [f(1)], 'invalid-address'],
    ['controls/densityGain', [f(1)], 'invalid-address'],
    ['camera/orbit/home/', [], 'invalid-address'],
    ['preset/recall', [f(2.6)], 3],
    ['preset/recall', [i(200)], 128],
    ['preset/recall', [s('3')], 'non-finite-value'],
    ['preset/recall', [], 'invalid-arg-count'],
    ['preset/next', undefined, true],
    ['preset/next', [i(0)], false],
    ['preset/next', [f(1)], 'invalid-boolean-arg'],
    ['preset/next', [i(1), i(1)], 'invalid-arg-count'],
    ['camera/orbit/elevation', [f(90)], 85],
    ['camera/orbit/distance', [f(1)], 2],
    ['camera/orbit/azimuth', [f(Math.fround(12.345))], 12.345],
  ])('%s with %j gives %j', (address, args, expected) => {
    const result = normalizePerformerOscAutomationCommand({ address: `/tessel/${address}`, args });
    expect(result.ok ? result.command.value : result.reason).toBe(expected);
  });

  test('becomes one command, which says where it belongs and whether each one counts', () => {
    const options = { sequence: 7, persistMode: 'IMMEDIATE', receivedAtMs: 12 };
    const read = (path: string, ...args: OscArgument[]) => {
      const result = normalizePerformerOscAutomationCommand({ address: `/tessel/${path}`, args }, options);
      return result.ok ? result.command : null;
    };
    const common = { schemaVersion: 8, sequence: 7, transport: 'osc', persistMode: 'none', receivedAtMs: 12 };
    expect(read('control/densityGain', f(1))).toEqual({ ...common, key: 'densityGain', value: 1 });
    expect(read('preset/recall', i(3))).toEqual({
      ...common,
      domain: 'preset',
      presetAction: 'recall',
      key: 'presetRecall',
      value: 3,
    });
    expect(read('camera/orbit/azimuth', f(3))).toMatchObject({ domain: 'camera', cameraAxis: 'azimuth' });
    const discrete = ['preset/next', 'camera/orbit/center'].map((path) => read(path)!);
    const continuous = ['camera/orbit/azimuth', 'control/densityGain'].map((path) => read(path, f(3))!);
    expect([...discrete, ...continuous].map(isDiscretePerformerAutomationCommand)).toEqual([
      true,
      true,
      false,
      false,
    ]);
  });
});

test('a 32-bit float is read as the number that was written', () => {
  expect([0.1, 1 / 3, 16_777_216, -0.7].map(Math.fround).map(canonicalizeOscFloat32)).toEqual([
    0.1, 0.33333334, 16_777_216, -0.7,
  ]);
});

test.each<[key: string, value: unknown, address: string | null, args?: OscArgument[]]>([
  ['densityGain', 9, 'control/densityGain', [f(4)]],
  ['bloomEnabled', true, 'control/bloomEnabled', [i(1)]],
  ['bloomEnabled', 1, null],
  ['colorMode', 'spectral', 'control/colorMode', [s('spectral')]],
  ['colorMode', 'Spectral', null],
  ['volumeColor', '#5BE3F4', 'control/volumeColor', [f(91 / 255), f(227 / 255), f(244 / 255)]],
  ['volumeColor', '#5be3f', null],
  ['presetRecall', 0, 'preset/recall', [i(0)]],
  ['presetRecall', 2.5, null],
  ['presetRecall', 129, null],
  ['cameraOrbitAzimuth', 200, 'camera/orbit/azimuth', [f(180)]],
  ['cameraOrbitHome', true, null],
  ['cameraOrbitXY', 1, null],
])('a controller is told of %s %j', (key, value, address, args) => {
  expect(createPerformerAutomationOscOutputPacket(key, value)).toEqual(
    address && { address: `/tessel/${address}`, args },
  );
});

test('every value that is fed back is accepted again', () => {
  for (const definition of PERFORMER_PARAMETER_AUTOMATION_DEFINITIONS) {
    const packet = createPerformerAutomationOscOutputPacket(definition.key, definition.defaultValue);
    if (!packet) continue;
    expect(normalizePerformerOscAutomationCommand(packet)).toMatchObject({
      ok: true,
      command: { key: definition.key },
    });
  }
});

test('people find what a controller may drive in one order', () => {
  const keys = PERFORMER_PARAMETER_AUTOMATION_DEFINITIONS.map(({ key }) => key);
  expect(keys).toEqual(
    expect.arrayContaining(
      getAutomatableControlDefinitions(undefined, { surface: 'performer' }).map(({ key }) => key),
    ),
  );
  expect(keys.slice(0, 12)).toEqual([
    'presetRecall',
    'presetNext',
    'presetPrevious',
    'renderQualityPreset',
    'customTargetFps',
    'performanceHudEnabled',
    'cameraOrbitAzimuth',
    'cameraOrbitElevation',
    'cameraOrbitDistance',
    'cameraOrbitHome',
    'cameraOrbitCenter',
    'volumeShape',
  ]);
  const learnable = MIDI_LEARN_TARGET_DEFINITIONS.map(({ label }) => label);
  // Slots are named by no knob; two targets can be learned together.
  expect(learnable).toHaveLength(keys.length);
  expect(learnable.slice(0, 2)).toEqual(['Next Preset', 'Previous Preset']);
  expect(learnable.indexOf('Orbit XY')).toBe(learnable.indexOf('Orbit Horizontal') - 1);
  expect(PERFORMER_AUTOMATION_DEFINITION_BY_KEY.get('cameraOrbitElevation')).toMatchObject({
    defaultValue: 35.264389682754654,
    binding: { min: -85, max: 85 },
  });
});

describe('a table of controls', () => {
  const density = CONTROL_DEFINITIONS.find(({ key }) => key === 'densityGain')!;
  const withoutKind = { ...density, key: 'odd', defaultValue: 'text', binding: {} };

  test.each([
    [{ ...density, controlOrder: undefined }, 'Remote control densityGain has invalid presentation order'],
    [{ ...density, surfaces: ['performer'] as const }, 'Control densityGain has invalid product surfaces'],
    [
      { ...density, remoteControl: { excludedReason: ' ' } },
      'Remote control densityGain has an empty excludedReason',
    ],
    [
      withoutKind,
      'Remote control odd has an unsupported value contract without excludedReason unsupported-value-contract',
    ],
  ])('that contradicts itself is refused', (definition, message) => {
    expect(() => getAutomatableControlDefinitions([definition])).toThrow(new TypeError(message));
  });

  test('may keep a control away from controllers', () => {
    const excluded = { ...withoutKind, remoteControl: { excludedReason: 'unsupported-value-contract' } };
    expect(getAutomatableControlDefinitions([excluded, density])).toEqual([density]);
    expect(normalizeAutomationValue(excluded, [1])).toMatchObject({ reason: 'unsupported-value-kind' });
    const message = { address: '/tessel/control/outputBackgroundColor', args: [0, 0, 0] };
    expect(normalizeOscAutomationCommand(message)).toMatchObject({ command: { value: '#000000' } });
    expect(normalizeOscAutomationCommand(message, { definitions: [density] }).ok).toBe(false);
  });
});
