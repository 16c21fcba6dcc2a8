/*
 * Runs connectParameterAutomation between a controls store and the operations of a test
 * automation. connect joins the two and also hands out the options that the MIDI adapter was
 * given, so that a test can call the adapter's callbacks itself. What has to be undone is gathered
 * in endings and run after each test. Reports and answers arrive later than the calls that cause
 * them, which is why several tests poll with vi.waitFor.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { ParameterAutomationCommand, ParameterAutomationConfigPatch } from '#shared';
import { connectControlsEvents } from '../state/controlsEventBridge';
import { createControlsStore } from '../state/controlsStore';
import { connectParameterAutomation } from './connectParameterAutomation';
import type { MidiAdapterOptions } from './midi/createMidiAdapter';
import { createMidiAdapter } from './midi/createMidiAdapter';
import { installTestAutomation } from './testAutomation.fixture';

const endings: (() => void)[] = [];
afterEach(() => {
  // splice(0) empties the list while handing it over, so no ending runs a second time after a
  // later test.
  for (const end of endings.splice(0)) end();
  delete globalThis.desktopApi;
  // Storage outlives a test, and a later store could start from what this one left there.
  localStorage.clear();
});

function connect(answerMs = 0, settings: ParameterAutomationConfigPatch = {}) {
  const { automation, ...operations } = installTestAutomation(settings, answerMs);
  const store = createControlsStore();
  let midiOptions: MidiAdapterOptions = {};
  const disconnect = connectParameterAutomation({
    operations,
    controlsStore: store,
    createMidiAdapter(options) {
      // connectParameterAutomation creates its adapter before it returns, so the options are in
      // place when connect hands them out.
      midiOptions = options;
      return createMidiAdapter(options);
    },
  });
  endings.push(disconnect, connectControlsEvents(store), store.dispose);
  return { automation, operations, store, midiOptions };
}

test('commands go where they belong, and others nowhere', () => {
  const { automation, store } = connect();
  const recall = vi.spyOn(store, 'recallPreset');
  const camera = vi.fn();
  const listen = (event: Event) => camera((event as CustomEvent).detail);
  window.addEventListener('__tessel-camera-command', listen);
  endings.push(() => window.removeEventListener('__tessel-camera-command', listen));

  const play = (command: Partial<ParameterAutomationCommand>) =>
    automation.send({
      schemaVersion: 8,
      sequence: 1,
      transport: 'osc',
      persistMode: 'none',
      receivedAtMs: 0,
      key: '',
      value: true,
      ...command,
    });
  play({ domain: 'preset', presetAction: 'recall', value: 5 });
  play({ domain: 'preset', presetAction: 'previous' });
  // A step with the value false is a button let go: it adds no third call to the recalls.
  play({ domain: 'preset', presetAction: 'next', value: false });
  expect(recall.mock.calls).toEqual([[{ slot: 5 }], [{ step: -1 }]]);

  play({ domain: 'camera', cameraAction: 'home', key: 'cameraOrbitHome' });
  play({ domain: 'camera', cameraAction: 'home', key: 'cameraOrbitHome', value: false });
  play({ domain: 'camera', cameraAction: 'center' });
  const orbit = (axis: string) => [{ cameraOrbit: { axis, value: 0, transport: 'osc' } }];
  expect(camera.mock.calls).toEqual([[{ cameraReset: true }], orbit('azimuth'), orbit('elevation')]);

  play({ key: 'densityGain', value: 1 });
  // Version 7 is not the current one, so the 2 is dropped and the gain stays at the 1 from the
  // line before.
  play({ key: 'densityGain', value: 2, schemaVersion: 7 as 8 });
  expect(store.getSnapshot().controlsState.densityGain).toBe(1);
});

test('OSC that was left on is on again, and what was off stays off', async () => {
  const off = connect().operations;
  const on = connect(0, { osc: { enabled: true } }).operations;
  // The other connection was made first, so its settings have had at least as long to arrive when
  // this one is seen to configure.
  await vi.waitFor(() => expect(on.configure.mock.calls).toEqual([[{}]]));
  expect(off.configure).not.toHaveBeenCalled();
});

test('where the controls stand is told a few times for many changes, the last one always', async () => {
  const { operations, store } = connect();
  const { reportControllerValues: report } = operations;
  // Connecting notes a report of its own; what was sent before the changes must not count.
  report.mockClear();
  // All hundred changes happen in one go, from 0.02 up to 2, so the reports have to be gathered
  // and still end with 2.
  for (let step = 1; step <= 100; step++) store.updateControl('densityGain', step / 50);
  await vi.waitFor(() =>
    expect(report).toHaveBeenLastCalledWith(expect.objectContaining({ densityGain: 2 })),
  );
  expect(report.mock.calls.length).toBeLessThan(10);
});

test('two controllers learned before the first answer are both kept', async () => {
  const { automation, midiOptions } = connect(50);
  const learn = (controller: number, key: string) =>
    midiOptions.publishLearnedMapping!(
      { inputId: null, channel: 1, controller, key, mode: 'scalar' },
      { remainingLearnTargets: [] },
    );
  // With answers 50 ms away, the second mapping is learned while the first is still on its way.
  // The second request therefore carries both, and the first answer, which knows only one, is not
  // adopted.
  learn(1, 'densityGain');
  learn(2, 'bloomStrength');
  await vi.waitFor(() => expect(automation.config.midi.mappings).toHaveLength(2));
});
