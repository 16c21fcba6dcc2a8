/*
 * Plays a MIDI adapter through test ports, with a clock that moves only when a test says so. play
 * opens the adapter with the Pads input chosen and returns the levers: turn sends a controller
 * value in, set changes a control and syncs it, said takes what an output received, read gives the
 * status. Commands are only collected and never change the control values by themselves, so a test
 * that needs this round trip calls set with the command's value.
 */
import { describe, expect, test } from 'vitest';
import {
  normalizeParameterAutomationConfig,
  type ParameterAutomationCommand,
  type ParameterAutomationMidiConfig,
  type ParameterAutomationMidiMapping,
} from '#shared';
import { createLearnTargets } from './createLearnTargets';
import { createMidiAdapter, type MidiAdapterOptions } from './createMidiAdapter';
import { createTestMidi } from './testMidi.fixture';

const map = (controller: number, key: string) => ({ channel: 1, controller, key });

async function play(settings: object = {}, options: MidiAdapterOptions = {}) {
  const midi = createTestMidi();
  // Pauses are exact this way: the adapter's times do not depend on how fast the test runs.
  const clock = { ms: 1000 };
  const commands: ParameterAutomationCommand[] = [];
  const learned: ParameterAutomationMidiMapping[] = [];
  const values: Record<string, string | number | boolean> = { densityGain: 2, volumeColor: '#ff0000' };
  const adapter = createMidiAdapter({
    requestAccess: midi.requestAccess,
    now: () => clock.ms,
    publishCommand: (command) => commands.push(command),
    publishLearnedMapping: (mapping) => learned.push(mapping),
    readControlValue: (key) => values[key],
    ...options,
  });
  let config = normalizeParameterAutomationConfig({
    midi: { enabled: true, selectedInputId: 'Pads-input' },
  });
  const configure = (change: object) => {
    // Each change is laid over the settings before it, so a test names only what differs.
    config = normalizeParameterAutomationConfig({ midi: change }, config);
    return adapter.configure(config);
  };
  await configure(settings);
  return {
    midi,
    adapter,
    commands,
    learned,
    configure,
    wait: (ms: number) => (clock.ms += ms),
    turn: (controller: number, value: number) => midi.turn('Pads', controller, value),
    set(key: string, value: string | number | boolean) {
      // Stored before the sync, so that the adapter reads the same value that it is told. The
      // result is the adapter's own: 1 where a message went out, 0 where none did.
      values[key] = value;
      return adapter.syncControllerValues({ [key]: value });
    },
    // Taking the messages also empties the list, so each call shows only what came since the last
    // one.
    said: (name = 'Pads') => midi.output(name).received.splice(0),
    read: () => adapter.getStatus(),
  };
}

test('a colour turned to black and back is the same colour again, until somebody else changes it', async () => {
  const { turn, commands, set } = await play({
    mappings: [
      { ...map(1, 'volumeColor'), colorComponent: 'brightness' },
      { ...map(2, 'volumeColor'), colorComponent: 'saturation' },
    ],
  });
  const turnTo = (controller: number, value: number) => {
    turn(controller, value);
    const color = String(commands.at(-1)!.value);
    // Feeds the colour back as the controls would, which must not pass for a change by somebody
    // else.
    set('volumeColor', color);
    return color;
  };
  set('volumeColor', '#ff8000');
  // Black has neither hue nor saturation and white has no hue, so #ff8000 cannot be worked out
  // again from the colour alone: the adapter has to remember what it came from.
  expect([turnTo(1, 0), turnTo(1, 127), turnTo(2, 0), turnTo(2, 127)]).toEqual([
    '#000000',
    '#ff8000',
    '#ffffff',
    '#ff8000',
  ]);
  turnTo(1, 0);
  // Blue arrives while the knob is at black. The remembered orange must give way, so full
  // brightness yields #0000ff.
  set('volumeColor', '#0000ff');
  expect(turnTo(1, 127)).toBe('#0000ff');
});

test('a knob, a colour, a button and a program each do their part', async () => {
  const { turn, midi, commands, read } = await play({
    presetProgramChange: true,
    mappings: [
      map(1, 'densityGain'),
      map(2, 'volumeColor'),
      map(3, 'presetNext'),
      map(4, 'cameraOrbitAzimuth'),
    ],
  });
  turn(1, 127);
  // 64 counts as the exact middle: half way round the hues from red is #00ffff, and for the
  // azimuth below it is 0.
  turn(2, 64);
  // The second 127 is a button still held and does nothing; the 0 lets go, so the last 127 is a
  // new press. Four messages make two steps.
  for (const value of [127, 127, 0, 127]) turn(3, value);
  turn(4, 64);
  // A program change on the sixth channel. Programs count from 0 and slots from 1, so program 4
  // recalls slot 5.
  midi.input('Pads').onmidimessage!({ data: Uint8Array.of(0xc5, 4) });
  // A note is neither a command nor a rejection: the single rejection counted below belongs to
  // controller 9, which has no mapping.
  midi.input('Pads').onmidimessage!({ data: Uint8Array.of(0x90, 60, 100) });
  turn(9, 1);
  expect(commands).toMatchObject([
    { key: 'densityGain', value: 4, transport: 'midi', sequence: 1 },
    { key: 'volumeColor', value: '#00ffff' },
    { domain: 'preset', presetAction: 'next', value: true },
    { domain: 'preset', presetAction: 'next', value: true },
    { domain: 'camera', cameraAxis: 'azimuth', value: 0 },
    { key: 'presetRecall', presetAction: 'recall', value: 5 },
  ]);
  expect(read()).toMatchObject({
    acceptedCommandCount: 6,
    rejectedCommandCount: 1,
    lastRejectionReason: 'unmapped-midi-control',
  });
});

test('with pickup a knob waits until it meets the value, again after a preset has moved it', async () => {
  const { turn, commands, set, wait, read } = await play({
    takeoverMode: 'pickup',
    mappings: [map(1, 'densityGain')],
  });
  for (const value of [20, 40]) turn(1, value);
  expect(read().pickupPendingKey).toBe('densityGain');
  expect(commands).toEqual([]);
  // 20 and 40 stay short of where the value 2 lies. 90 is already past it, and passing counts as
  // meeting, so a knob that skips values is not locked out.
  turn(1, 90);
  expect(commands).toHaveLength(1);
  expect(read().pickupPendingKey).toBeNull();

  // A knob in somebody's hand keeps its control, one that rests loses it.
  wait(200);
  set('densityGain', 0.5);
  turn(1, 91);
  expect(commands).toHaveLength(2);
  // After 400 ms the knob counts as resting, which it did not after 200. 92 is far above 0.4 and
  // is held back; 5 lies below it, so the way down crosses the value and the command goes out.
  wait(400);
  set('densityGain', 0.4);
  turn(1, 92);
  expect(commands).toHaveLength(2);
  turn(1, 5);
  expect(commands).toHaveLength(3);
});

describe('a device with feedback', () => {
  const settings = {
    selectedOutputId: 'Pads-output',
    mappings: [map(1, 'densityGain'), map(2, 'bloomEnabled')],
  };

  test('hears where its controls stand, and then only what changes', async () => {
    const { set, said, configure, midi, read } = await play(settings);
    expect(set('densityGain', 4)).toBe(1);
    expect(set('densityGain', 4)).toBe(0);
    set('bloomEnabled', false);
    // These two are all that was said since the start, so opening the output sent nothing before
    // the first values were synced.
    expect(said()).toEqual([
      [0xb0, 1, 127],
      [0xb0, 2, 0],
    ]);
    await configure({ selectedOutputId: 'Keys-output' });
    expect(midi.output('Pads').connection).toBe('closed');
    // Nothing was set since the change of output: the new device has heard nothing yet and is told
    // both values, whatever the old one knew.
    expect(said('Keys')).toHaveLength(2);
    expect(read().outputState).toBe('ready');
  });

  test('moves nothing by its echoes, however late, but everything by itself', async () => {
    const { set, turn, wait, commands, said } = await play(settings);
    for (const value of [0.1, 2.05, 4]) {
      set('densityGain', value);
      wait(16);
    }
    // The echoes come back only after the last value, so the first two no longer match the
    // control's 4 and must still be recognised.
    for (const [, controller, value] of said()) turn(controller!, value!);
    expect(commands).toEqual([]);
    // A fast hand on a fader that is answered: back where it was a moment ago.
    turn(1, 10);
    set('densityGain', commands.at(-1)!.value);
    turn(1, 11);
    // The controls were set to this very value a moment ago, so it looks like an echo. It comes
    // from the hand and must count, as the third command.
    turn(1, 10);
    expect(commands).toHaveLength(3);
  });
});

describe('learning', () => {
  test('takes the next controller that moves', async () => {
    const { turn, learned, commands, configure } = await play();
    const learnTargets = createLearnTargets('volumeColor', 'brightness');
    // Controller 7 already plays the gain, which must not keep it from being learned for the
    // colour.
    await configure({ learnTargets, mappings: [map(7, 'densityGain')] });
    turn(7, 3);
    expect(learned).toEqual([
      {
        inputId: 'Pads-input',
        channel: 1,
        controller: 7,
        key: 'volumeColor',
        mode: 'color',
        colorComponent: 'brightness',
      },
    ]);
    // The movement that teaches must not play as well, or the gain would jump while somebody
    // assigns the knob.
    expect(commands).toEqual([]);
    // The settings still hold the learn target, since the test stores nothing back. It is used up
    // all the same and takes no second mapping.
    turn(7, 4);
    expect(learned).toHaveLength(1);
  });

  test('takes the two axes of a pad one after the other', async () => {
    const { turn, learned, configure, wait } = await play();
    await configure({ learnTargets: createLearnTargets('cameraOrbitXY') });
    const move = (x: number, y: number) => {
      turn(1, x);
      turn(2, y);
    };
    // The first values only show where the pad stands. In the next move controller 1 goes from 10
    // to 12 while 2 stays, so 1 is the axis across.
    move(10, 10);
    move(12, 10);
    expect(learned).toMatchObject([{ controller: 1, key: 'cameraOrbitAzimuth' }]);
    // The hand has not left the pad yet.
    for (const y of [20, 30]) {
      // Moves 250 ms apart still belong to one gesture, so controller 2 is not taken although it
      // goes from 20 to 30.
      wait(250);
      move(40, y);
    }
    expect(learned).toHaveLength(1);
    // 300 ms is pause enough. The next move gives a new starting point, and 33 against 30 is then
    // a movement; controller 1 moves too, but it already has the azimuth, which this target
    // excludes.
    wait(300);
    move(41, 30);
    move(42, 33);
    expect(learned[1]).toMatchObject({ controller: 2, key: 'cameraOrbitElevation' });
  });
});

describe('the device', () => {
  const selected = { selectedOutputId: 'Pads-output', mappings: [map(1, 'densityGain')] };
  /** Port work follows events without anybody waiting for it. */
  const settle = () => new Promise((resolve) => setTimeout(resolve));

  test('may be pulled out in the middle of a turn, and works again when it is back', async () => {
    const { midi, turn, commands, read, set } = await play(selected);
    expect(read()).toMatchObject({ state: 'ready', outputState: 'ready', inputCount: 2, connection: 'open' });
    turn(1, 10);
    midi.output('Pads').connection = 'closed';
    // The port is closed but not yet reported as gone; a value set in between is simply not sent.
    expect(set('densityGain', 1.5)).toBe(0);
    midi.unplug('Pads');
    await settle();
    expect(read()).toMatchObject({ state: 'device-missing', outputState: 'device-missing' });
    expect(set('densityGain', 1)).toBe(0);
    midi.plug('Pads');
    await settle();
    expect(read()).toMatchObject({ state: 'ready', outputState: 'ready' });
    // Nobody has configured anything since the device came back: choice and mapping have outlasted
    // its absence, and this is the second command after the 10.
    turn(1, 60);
    expect(commands).toHaveLength(2);
  });

  test('may be held by another program, and is tried again', async () => {
    // Starts disabled, so that the port is already taken when the adapter first tries to open it.
    const { midi, adapter, configure, read } = await play({ enabled: false });
    midi.input('Pads').isTaken = true;
    await configure({ enabled: true });
    expect(read()).toMatchObject({ state: 'unavailable', lastErrorName: 'InvalidAccessError' });
    midi.input('Pads').isTaken = false;
    await adapter.retry();
    expect(read()).toMatchObject({ state: 'ready', lastErrorMessage: null });
    await configure({ enabled: false });
    expect(read()).toMatchObject({ state: 'disabled', outputState: 'disabled' });
    // Disabling has to close the port as well, or other programs could not have it.
    expect(midi.input('Pads').connection).toBe('closed');
  });

  test('stays silent where access is refused, until it is granted', async () => {
    const { midi, adapter, configure, read, set } = await play({ ...selected, enabled: false });
    midi.isRefused = true;
    // A refusal does not make configure reject; it shows in the status alone.
    await configure({ enabled: true });
    expect(read()).toMatchObject({
      state: 'error',
      outputState: 'error',
      lastErrorMessage: 'Permission denied.',
    });
    expect(set('densityGain', 1)).toBe(0);
    midi.isRefused = false;
    await adapter.retry();
    expect(read().state).toBe('ready');
  });

  test.each<[Partial<ParameterAutomationMidiConfig>, string]>([
    [{ selectedInputId: null }, 'permission-needed'],
    [{ selectedInputId: 'gone' }, 'device-missing'],
  ])('%j reads %s', async (settings, state) => {
    // The row's settings replace the Pads input that play chooses: no choice and a choice that is
    // not plugged in read differently.
    expect((await play(settings)).read().state).toBe(state);
  });

  test('changes its mind with its owner: the last choice is open, and nothing after the end', async () => {
    const { midi, configure, adapter, read } = await play();
    // None waits for the one before, so openings and closings overlap. An overtaken choice must
    // not leave its port open.
    await Promise.all([
      configure({ selectedInputId: 'Keys-input' }),
      configure({ selectedInputId: 'Pads-input' }),
      configure({ selectedInputId: 'Keys-input' }),
    ]);
    expect([midi.input('Pads').connection, midi.input('Keys').connection]).toEqual(['closed', 'open']);
    // The end comes while this change is still under way: its promise must settle, and the port it
    // asked for must not stay open.
    const last = configure({ selectedInputId: 'Pads-input' });
    await adapter.dispose();
    await last;
    expect([midi.input('Pads').connection, midi.input('Keys').connection]).toEqual(['closed', 'closed']);
    expect(read().state).toBe('ready');
  });
});
