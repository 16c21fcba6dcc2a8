/*
 * Checks the address space as a client would see it: what single nodes say of their arguments, how
 * paths are resolved, and what the host info contains. The lookups go through the performer tree,
 * which is built from the real definitions, so a changed label, range or default there shows up
 * here.
 */
import { expect, test } from 'vitest';
import {
  createParameterAutomationOscQueryHostInfo,
  createPerformerParameterAutomationOscQueryTree,
  findPerformerParameterAutomationOscQueryNode as find,
  PERFORMER_AUTOMATABLE_CONTROL_DEFINITIONS,
} from '#shared';

test('a client reads what an address takes', () => {
  expect(find('/tessel/control/densityGain')).toEqual({
    FULL_PATH: '/tessel/control/densityGain',
    TYPE: 'f',
    ACCESS: 2,
    RANGE: [{ MIN: 0.1, MAX: 4 }],
    DESCRIPTION:
      "Scales the luminous cymatic carrier's emission and extinction without changing acoustic topology",
    TAGS: ['tessel', 'parameter-automation', 'scalar', 'volume'],
    TESSEL_PARAMETER: {
      key: 'densityGain',
      label: 'Material Density',
      group: 'Volume',
      valueKind: 'scalar',
      defaultValue: 3.5,
    },
  });
  expect(find('/tessel/control/renderQualityPreset')).toMatchObject({
    TYPE: 's',
    RANGE: [{ VALS: ['auto', 'custom', 'max-quality'] }],
  });
  expect(find('/tessel/control/volumeColor')).toMatchObject({
    TYPE: 'fff',
    RANGE: Array(3).fill({ MIN: 0, MAX: 1 }),
  });
  expect(find('/tessel/control/bloomEnabled')).toMatchObject({ TYPE: 'i', RANGE: [{ VALS: [0, 1] }] });
  // A slot counts as a scalar by its value kind but takes an integer, so TYPE and valueKind differ
  // on purpose.
  expect(find('/tessel/preset/recall')).toEqual({
    FULL_PATH: '/tessel/preset/recall',
    TYPE: 'i',
    ACCESS: 3,
    RANGE: [{ MIN: 0, MAX: 128 }],
    DESCRIPTION: expect.any(String),
    TAGS: ['tessel', 'parameter-automation', 'slot', 'preset'],
    TESSEL_PARAMETER: {
      key: 'presetRecall',
      label: 'Recall Preset',
      group: 'Presets',
      valueKind: 'scalar',
      defaultValue: 0,
      feedback: true,
    },
  });
  const home = find('/tessel/camera/orbit/home');
  expect(home).toMatchObject({ TYPE: 'I', ACCESS: 2, TESSEL_PARAMETER: { feedback: false } });
  // An action carries no data, so the field must be absent, not an empty list.
  expect(home).not.toHaveProperty('RANGE');
});

test('paths may have surplus slashes, and lead nowhere else', () => {
  const root = createPerformerParameterAutomationOscQueryTree();
  // An empty path, lone slashes and a missing path lead to the root. The comparison is by content,
  // as each call builds a new tree.
  expect([find(''), find(' / '), find(undefined)]).toEqual([root, root, root]);
  expect(Object.keys(root.CONTENTS!['tessel']!.CONTENTS!)).toEqual(['control', 'camera', 'preset']);
  const controls = find('tessel//control/');
  // Compares lists, so the order of the controls counts as well as their presence.
  expect(Object.keys(controls!.CONTENTS!)).toEqual(
    PERFORMER_AUTOMATABLE_CONTROL_DEFINITIONS.map(({ key }) => key),
  );
  // Names are case-sensitive, a node without contents has nothing below it, and 'toString', which
  // plain objects inherit, must not pass for a child.
  for (const path of ['control/outputBackgroundColor', 'Control', 'camera/orbit/home/now', 'toString']) {
    expect(find(`/tessel/${path}`)).toBeNull();
  }
});

test('the host says where to send', () => {
  // Just the port is given; the other fields show their defaults.
  expect(createParameterAutomationOscQueryHostInfo({ oscPort: 9100 })).toMatchObject({
    NAME: 'Tessel Parameter Automation',
    OSC_IP: '127.0.0.1',
    OSC_PORT: 9100,
    OSC_TRANSPORT: 'UDP',
  });
});
