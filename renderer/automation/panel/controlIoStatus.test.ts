/*
 * Checks the texts the automation panel shows: the state of each channel, the counters, the OSC
 * reference and the search for a MIDI learn target. Most cases are tables of partial settings and
 * statuses, which `read` completes into the shape the functions take. `view` folds a label and its
 * variant into one string, so that one comparison covers both.
 */
import { describe, expect, test } from 'vitest';
import {
  DEFAULT_STRUCTURE_EXPORT_CONFIG,
  MIDI_LEARN_TARGET_DEFINITIONS,
  normalizeParameterAutomationConfig,
  type ParameterAutomationStatus,
} from '#shared';
import {
  describeControlIoStatus,
  describeMidiInputStatus,
  describeMidiRecovery,
  describeOscInputStatus,
  describeStructureExportStatus,
  describeStructureExportStatusTitle,
  formatAutomationReadout,
  formatCompactCount,
  readStructureExportVariant,
  sumAutomationCounters,
} from './controlIoStatus';
import { buildOscReferenceText } from './oscReferenceText';
import { groupLearnTargetMatches, rankLearnTargets } from './rankLearnTargets';

/**
 * Settings go through the real normalizer, so a case names just what matters and the defaults fill
 * the rest. The status is merely cast, so what a case leaves out really is absent.
 */
const read = (settings: object, status: object | null) => ({
  config: normalizeParameterAutomationConfig(settings),
  status: status as ParameterAutomationStatus | null,
});
const view = ({ label, variant }: { label: string; variant: string }) => `${label}/${variant}`;

// A null state stands for no status at all, as before the first answer.
test.each<[isOn: boolean, state: string | null, expected: string]>([
  [true, 'ready', 'Listening/armed'],
  [true, 'opening', 'Opening/pending'],
  [true, 'error', 'Error/error'],
  [true, 'disabled', 'Off/off'],
  [true, null, 'Off/off'],
  [false, 'ready', 'Off/off'],
])('OSC switched on: %s, in the state %s, reads %s', (enabled, state, expected) => {
  const reading = read({ osc: { enabled } }, state === null ? null : { osc: { state } });
  expect(view(describeOscInputStatus(reading))).toBe(expected);
});

// The last column says whether a retry is offered. Missing permission offers none, and neither
// does an error while MIDI is switched off.
test.each<[midi: object, settings: object, expected: string, canRetry: boolean]>([
  [{ state: 'permission-needed', inputCount: 3 }, {}, 'Select input/pending', false],
  [{ state: 'permission-needed', inputCount: 0 }, {}, 'No device/pending', false],
  [{ state: 'device-missing' }, { selectedInputId: 'a' }, 'Disconnected/pending', true],
  [{ state: 'device-missing' }, {}, 'No device/pending', true],
  [{ state: 'unavailable' }, {}, 'Unavailable/error', true],
  [{ state: 'error' }, {}, 'Error/error', true],
  [{ state: 'error' }, { enabled: false }, 'Off/off', false],
])('MIDI in %j with %j reads %s', (midi, settings, expected, canRetry) => {
  // The case's settings are spread last so that one of them can switch MIDI off again.
  const reading = read({ midi: { enabled: true, ...settings } }, { midi });
  expect(view(describeMidiInputStatus(reading))).toBe(expected);
  expect(describeMidiRecovery(reading) !== null).toBe(canRetry);
});

describe('Data Out', () => {
  const on = { ...DEFAULT_STRUCTURE_EXPORT_CONFIG, enabled: true };
  // Has no count of rejected samples on purpose: the title below must show 0 for it. 10,000 is the
  // first count to be written in the short form.
  const active = {
    state: 'active',
    sentStateBatchCount: 10_000,
    sentTopologyBatchCount: 2,
    droppedSampleCount: 7,
  };

  test('counts what is sent while it is at work', () => {
    expect(describeStructureExportStatus(active, on)).toBe('10K sent · 7 drop');
    expect(describeStructureExportStatusTitle(active, on)).toBe(
      '10,000 state batches · 2 topology batches · 7 samples dropped · 0 samples rejected',
    );
    // The setting wins over the reported state: switched off reads Off even while the status still
    // says active.
    expect(describeStructureExportStatus(active, DEFAULT_STRUCTURE_EXPORT_CONFIG)).toBe('Off');
    expect(describeStructureExportStatus(null, on)).toBe('On');
    expect(readStructureExportVariant({ state: 'awaiting-producer' }, on)).toBe('pending');
  });
});

/**
 * The labels are empty because the summary goes by the variants alone.
 */
const OFF = { label: '', variant: 'off' } as const;
const ARMED = { label: '', variant: 'armed' } as const;
const FAILED = { label: '', variant: 'error' } as const;
// The cases follow the order of precedence: an error beats an armed channel, and with the inputs
// switched off their errors no longer count, though Data Out still does.
test.each([
  [{ oscView: FAILED, midiView: ARMED }, 'Error/error'],
  [{ oscView: ARMED, recentlyActive: true }, 'Receiving/active'],
  [{ oscView: ARMED }, 'Armed/armed'],
  [{ midiView: { label: '', variant: 'pending' } as const }, 'Pending/pending'],
  [{ enabled: false, oscView: FAILED }, 'Off/off'],
  [{ enabled: false, structureExportVariant: 'armed' as const }, 'Data Out/armed'],
  [{}, 'Idle/idle'],
])('all channels together, %j, read %s', (part, expected) => {
  const whole = describeControlIoStatus({
    enabled: true,
    oscView: OFF,
    midiView: OFF,
    structureExportVariant: 'idle',
    recentlyActive: false,
    ...part,
  });
  expect(view(whole)).toBe(expected);
});

test('counts stay short, and missing ones are nothing', () => {
  // 9999 stays below the limit for the short form, 12,345 keeps one decimal, and from 100,000 on
  // there is none.
  expect([9999, 10_000, 12_345, 100_400].map(formatCompactCount)).toEqual(['9999', '10K', '12.3K', '100K']);
  // Accepted adds up to 4 + 1 = 5. For the rejected ones, a text and a missing field both count as
  // 0.
  const status = { acceptedCommandCount: 4, rejectedCommandCount: 'x', midi: { acceptedCommandCount: 1 } };
  const counters = sumAutomationCounters(status as unknown as ParameterAutomationStatus);
  expect(formatAutomationReadout(counters, ' unknown-key ')).toBe('5 ok · 0 rej · unknown-key');
});

// With port 9001 OSCQuery is given as 9002. Above 65,535 there is no port, so there the reference
// goes one down, to 65534.
test.each([
  [{}, null, ['OSC UDP: 127.0.0.1:9001', 'OSCQuery: http://127.0.0.1:9002', 'Discovery: local only']],
  [{ listenPort: 65_535 }, null, ['OSCQuery: http://127.0.0.1:65534', 'Controller output: off']],
  [
    { advertiseOnLocalNetwork: true, outputEnabled: true, outputHost: 'desk' },
    null,
    ['OSC UDP: local-network-host:9001', 'Controller output: desk:9003'],
  ],
  [
    { advertiseOnLocalNetwork: true },
    { osc: { query: { publicHost: '10.0.0.2' } } },
    ['OSC UDP: 10.0.0.2:9001'],
  ],
])('the reference for %j says where to send', (osc, status, lines) => {
  const { config, status: known } = read({ osc }, status);
  // Only the named lines have to be present; the others, and their order, are left open.
  expect(buildOscReferenceText(config, known).split('\n')).toEqual(expect.arrayContaining(lines));
});

describe('the search for a target', () => {
  const find = (query: string) => rankLearnTargets(MIDI_LEARN_TARGET_DEFINITIONS, query);
  const labels = (query: string) => find(query).map(({ definition }) => definition.label);

  test('puts what begins like it first, and marks it', () => {
    // The first four labels begin with the word. The two camera targets have it elsewhere than in
    // the label, so they rank behind.
    expect(labels('orbit')).toEqual([
      'Orbit XY',
      'Orbit Horizontal',
      'Orbit Vertical',
      'Orbit Center',
      'Camera Distance',
      'Camera Home',
    ]);
    // Case and extra spaces make no difference. Every word has to fit, and the worst fit decides
    // the rank, so the label holding both words comes first.
    expect(labels('  ORBIT   hor ')).toEqual(['Orbit Horizontal', 'Orbit XY', 'Orbit Center']);
    // The mark covers the whole phrase, 5 + 1 + 3 = 9 characters; labels without that phrase in
    // one piece get none.
    expect(find('orbit hor').map(({ highlight }) => highlight?.length)).toEqual([9, undefined, undefined]);
    expect(find('zzz')).toEqual([]);
  });

  test('lists everything by group while it is empty', () => {
    // A lone space is trimmed away and counts as an empty search.
    const groups = groupLearnTargetMatches(find(' '));
    expect(groups.map(({ group }) => group)).toEqual([
      'Presets',
      'Performance',
      'Camera',
      'Volume',
      'Appearance',
      'Motion',
      'Logo',
    ]);
    expect(groups[2]!.items[0]!.definition.label).toBe('Orbit XY');
  });
});
