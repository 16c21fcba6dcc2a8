/*
 * Works the Control I/O button and its sheet in a browser page, by mouse and keyboard as a person
 * would. `Bar` stands in for the show bar and holds the open state; `open` installs the test
 * automation, mounts the bar and presses the button. From then on React's act environment is off,
 * so most checks wait for the page to catch up. What a test connects goes into `endings`, and
 * `afterEach` takes it down and puts the globals back for the next test.
 */
import { useState } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import {
  DEFAULT_STRUCTURE_EXPORT_CONFIG,
  type ParameterAutomationConfigPatch,
  type StructureExportConfig,
} from '#shared';
import { mount } from '../../mount.fixture';
import '../../theme/theme.css';
import { connectControlsEvents } from '../../state/controlsEventBridge';
import { createControlsStore } from '../../state/controlsStore';
import { connectParameterAutomation } from '../connectParameterAutomation';
import { createLearnTargets } from '../midi/createLearnTargets';
import { createMidiAdapter } from '../midi/createMidiAdapter';
import { createTestMidi } from '../midi/testMidi.fixture';
import { installTestAutomation } from '../testAutomation.fixture';
import { ControlIoButton, type ControlIoButtonProps } from './ControlIoButton';

/**
 * The props are spread last, so a test can replace any of the defaults, even the open state.
 */
function Bar(props: Partial<ControlIoButtonProps>) {
  const [open, setOpen] = useState(false);
  return (
    <div data-sheet-edge style={{ position: 'fixed', top: 12, right: 12 }}>
      <ControlIoButton
        onOpenChange={setOpen}
        open={open}
        outputBusy={false}
        outputStatus={null}
        rendererEligible
        selectedOutputConfig={null}
        {...props}
      />
    </div>
  );
}

/** The output takes a change at once, and is through with it when the test calls what it finds in the list. */
function BarOfSlowOutput({ changes }: { changes: (() => void)[] }) {
  const [structureExport, setStructureExport] = useState(DEFAULT_STRUCTURE_EXPORT_CONFIG);
  const [isBusy, setIsBusy] = useState(false);
  const change = (next: StructureExportConfig) => {
    setStructureExport(next);
    setIsBusy(true);
    // One entry for each change: until the test calls it, the output stays busy, though the new
    // settings already show.
    changes.push(() => setIsBusy(false));
  };
  return (
    <Bar onStructureExportChange={change} outputBusy={isBusy} selectedOutputConfig={{ structureExport }} />
  );
}

/**
 * The name has to match exactly, as "Learn" would otherwise find "Learn target" too.
 */
const press = (name: string, role: 'button' | 'tab' = 'button') =>
  userEvent.click(page.getByRole(role, { name, exact: true }));
const field = (name: string) => page.getByLabelText(name, { exact: true });
/**
 * Tries again as long as the check throws, so the check has to be an assertion; one that merely
 * returned false would pass at once.
 */
const eventually = (check: () => unknown) => vi.waitFor(check, { timeout: 20_000 });

async function open(
  settings: ParameterAutomationConfigPatch = {},
  props: Partial<ControlIoButtonProps> = {},
) {
  // Has to come before the mount: without a main process the button isn't drawn, and there would
  // be nothing to press.
  const installed = installTestAutomation(settings, 20);
  await page.viewport(900, 800);
  await mount(<Bar {...props} />);
  // From here on the page goes its own way, as it does for people.
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: false });
  // The button's name ends with the overall status, which depends on the settings, so only its
  // beginning is matched.
  await userEvent.click(page.getByRole('button', { name: /Control I\/O/ }));
  return installed;
}

const endings: (() => void)[] = [];
afterEach(() => {
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
  // `splice(0)` empties the list as it hands it over, so a later test doesn't end the same things
  // twice.
  for (const end of endings.splice(0)) end();
  delete globalThis.desktopApi;
  localStorage.clear();
});

test('without a main process there is no button', async () => {
  await mount(<Bar />);
  expect(page.getByRole('button').query()).toBeNull();
});

test('hosts and ports are stored as they are typed, key by key', async () => {
  const { automation, configure } = await open({ osc: { outputEnabled: true } });
  // The focus is checked after the last key, because each key may store a change, and a field
  // rebuilt by that change would lose it.
  const type = async (name: string, text: string) => {
    await userEvent.clear(field(name));
    await userEvent.type(field(name), text);
    await expect.element(field(name)).toHaveFocus();
  };
  await type('Host', 'localhost');
  await expect.element(field('Host')).toHaveValue('localhost');
  await type('OSC controller output port', '9107');
  await type('OSC controller output host', 'desk.local');
  await eventually(() =>
    expect(automation.config.osc).toMatchObject({
      listenHost: 'localhost',
      outputHost: 'desk.local',
      outputPort: 9107,
    }),
  );
  // Clearing the port leaves the field empty for a moment, and that must not be sent as port 0.
  expect(configure).not.toHaveBeenCalledWith({ osc: { outputPort: 0 } });
  // Each change names its own field alone, so that it undoes nothing.
  expect(configure.mock.calls.every(([{ osc }]) => Object.keys(osc!).length === 1)).toBe(true);

  // What makes no sense is seen once the field is left.
  await type('Host', '0.0.0.0');
  // While it has the focus, the field keeps even a host that won't be accepted.
  await expect.element(field('Host')).toHaveValue('0.0.0.0');
  await userEvent.tab();
  // The host falls back to the loopback address and not to the `localhost` typed before; the field
  // follows what is stored.
  await eventually(() => expect(automation.config.osc.listenHost).toBe('127.0.0.1'));
  await expect.element(field('Host')).toHaveValue('127.0.0.1');
});

test('a knob learns its target, a pad two of them, and each can be taken away again', async () => {
  const { automation, ...operations } = await open({
    midi: { enabled: true, selectedInputId: 'Pads-input' },
  });
  const midi = createTestMidi();
  const controlsStore = createControlsStore();
  // They are ended in this order, so the store is disposed after the two connections that use it.
  endings.push(
    connectParameterAutomation({
      operations,
      controlsStore,
      // The real adapter runs here with just its MIDI access replaced, so a turn takes the same
      // way as a message from a device.
      createMidiAdapter: (options) => createMidiAdapter({ ...options, requestAccess: midi.requestAccess }),
    }),
    connectControlsEvents(controlsStore),
    controlsStore.dispose,
  );
  const turn = (controller: number, value: number) => midi.turn('Pads', controller, value);
  await press('MIDI In', 'tab');
  // A turn before this would be lost: the test port drops a message when no handler is set.
  await expect.element(page.getByRole('status').getByText('Listening')).toBeVisible();

  await press('Learn');
  await expect.element(page.getByText('Move a control for Material Density')).toBeVisible();
  // The first turn teaches the mapping, and the next one drives the target with it.
  turn(7, 10);
  await expect.element(page.getByText('ch1 · cc7')).toBeVisible();
  turn(7, 127);
  // Read without waiting, since the turn reaches the store within the same call. 127 stands for
  // the top of the range, which is 4 here.
  expect(controlsStore.getSnapshot().controlsState.densityGain).toBe(4);
  // Another box of the same make brings an input of its own.
  await operations.configure({ midi: { selectedInputId: 'Keys-input' } });
  // The mapping belongs to the input it was learned from: it stays in the list under another
  // input, and holds again once its own is back.
  await expect.element(page.getByText('other input')).toBeVisible();
  await operations.configure({ midi: { selectedInputId: 'Pads-input' } });
  await expect.element(page.getByText('ch1 · cc7')).toBeVisible();
  // Changing the input starts the listening anew, so the turns further down have to wait for it.
  await expect.element(page.getByRole('status').getByText('Listening')).toBeVisible();

  await press('Learn target');
  // Enter takes the entry that the search has put forward, and the focus goes back to the button
  // that opened the list.
  await userEvent.type(page.getByRole('combobox', { name: 'Search learn targets' }), 'orbit{Enter}');
  await expect.element(page.getByRole('button', { name: 'Learn target' })).toHaveTextContent('Orbit XY');
  await expect.element(page.getByRole('button', { name: 'Learn target' })).toHaveFocus();
  await press('Learn');
  await expect.element(page.getByText('Move X only · Orbit Horizontal (1 of 2)')).toBeVisible();
  for (const value of [1, 2]) turn(1, value);
  await expect.element(page.getByText(/Release the pad, then move Y only/)).toBeVisible();
  // The prompt asks for the pad to be released, and this pause plays that part: nothing moves for
  // 400 ms before the second axis does.
  await new Promise((resolve) => setTimeout(resolve, 400));
  for (const value of [1, 2]) turn(2, value);
  // One mapping from the knob and two from the pad.
  await eventually(() => expect(automation.config.midi.mappings).toHaveLength(3));

  await press('Remove Material Density mapping');
  await eventually(() =>
    expect(automation.config.midi.mappings.map(({ key }) => key)).toEqual([
      'cameraOrbitAzimuth',
      'cameraOrbitElevation',
    ]),
  );
  await press('Clear all MIDI mappings');
  // The first press just asks for confirmation, so both mappings are still there.
  expect(automation.config.midi.mappings).toHaveLength(2);
  await press('Confirm clear all MIDI mappings');
  await expect.element(page.getByText(/No mappings yet/)).toBeVisible();
});

test('a panel that opens while something learns names just that', async () => {
  // Learning is under way before the panel opens. The panel would choose Material Density by
  // itself, so naming Volume Color shows that it follows the configuration.
  const { automation, configure } = await open({
    midi: { learnTargets: [{ key: 'volumeColor', colorComponent: 'saturation' }] },
  });
  await press('MIDI In', 'tab');
  await expect.element(page.getByText('Move a control for Volume Color · Saturation')).toBeVisible();
  await expect.element(page.getByRole('button', { name: 'Learn target' })).toHaveTextContent('Volume Color');
  await expect.element(field('Color mapping component')).toHaveValue('saturation');
  // The target now changes from outside while the panel is open, and the panel has to follow that
  // too.
  await configure({ midi: { learnTargets: createLearnTargets('cameraOrbitXY') } });
  await expect.element(page.getByRole('button', { name: 'Learn target' })).toHaveTextContent('Orbit XY');
  // While something is being learned the button is called "Armed", and pressing it calls the
  // learning off.
  await press('Armed');
  await eventually(() => expect(automation.config.midi.learnTargets).toEqual([]));
});

test('long names and high figures leave the sheet its margin', async () => {
  // Channel 16 and controller 127 are the highest there are. The mapping's input also differs from
  // the selected one, which adds the "other input" mark to an already long row.
  const mapping = {
    inputId: 'pads',
    channel: 16,
    controller: 127,
    key: 'volumeColor',
    mode: 'color',
  } as const;
  const structureExport = { ...DEFAULT_STRUCTURE_EXPORT_CONFIG, enabled: true };
  const figures = { state: 'active', sentStateBatchCount: 98_765, droppedSampleCount: 9999 };
  await open(
    { midi: { selectedInputId: 'keys', mappings: [{ ...mapping, colorComponent: 'brightness' }] } },
    { selectedOutputConfig: { structureExport }, outputStatus: { structureExport: figures } },
  );
  // Measures where an element ends on the right; a row that grew too wide would push its last
  // button past the others.
  const readEnd = (name: string) => field(name).element().getBoundingClientRect().right;
  await press('MIDI In', 'tab');
  // It grows to its size.
  const arrivals = page.getByRole('dialog').element().getAnimations();
  // The measured box includes transforms, so reading it during the animation would give edges that
  // are still moving.
  await Promise.all(arrivals.map(({ finished }) => finished));
  // One edge serves for both tabs: `toBeCloseTo` allows less than 0.005 pixels between them.
  const end = readEnd('Control changes');
  expect(readEnd('Clear all MIDI mappings')).toBeCloseTo(end);
  await press('Data Out', 'tab');
  expect(readEnd('Enable OSC data')).toBeCloseTo(end);
});

test('an Escape closes the list of targets first, and then the sheet', async () => {
  await open();
  await press('MIDI In', 'tab');
  await press('Learn target');
  // The arrow key moves within the list first, so the Escape comes from a list in use.
  await userEvent.keyboard('{ArrowUp}{Escape}');
  expect(page.getByRole('combobox', { name: 'Search learn targets' }).query()).toBeNull();
  await expect.element(page.getByRole('dialog')).toBeVisible();
  await userEvent.keyboard('{Escape}');
  expect(page.getByRole('dialog').query()).toBeNull();
  // Closing by keyboard hands the focus back to the button, so that it isn't lost with the sheet.
  await expect.element(page.getByRole('button', { name: /Control I\/O/ })).toHaveFocus();
});

test('Data Out goes through the output, which may refuse', async () => {
  const onStructureExportChange = vi.fn(async (_config: StructureExportConfig) => {});
  const selectedOutputConfig = {
    structureExport: {
      enabled: true,
      protocol: 'osc',
      targetHost: 'desk',
      targetPort: 9000,
      updateRateHz: 30,
    },
  } as const;
  await open({}, { onStructureExportChange, selectedOutputConfig });
  await press('Data Out', 'tab');
  await press('60 Hz OSC data update rate');
  // The handler gets the whole configuration, not just the changed rate, so the other fields must
  // come through as they were.
  expect(onStructureExportChange).toHaveBeenCalledWith({
    ...selectedOutputConfig.structureExport,
    updateRateHz: 60,
  });
  // This text belongs to the MIDI tab, and a panel that isn't chosen isn't in the page.
  expect(page.getByText('Control changes').query()).toBeNull();
  // Refuses a single time, so the same press can then succeed and take the message away. The props
  // here stay at 30 Hz throughout, which leaves 15 Hz a real change both times.
  onStructureExportChange.mockRejectedValueOnce(new Error('An update is under way'));
  await press('15 Hz OSC data update rate');
  await expect.element(page.getByText('OSC data: An update is under way')).toBeVisible();
  await press('15 Hz OSC data update rate');
  await expect.element(page.getByText(/An update/)).not.toBeInTheDocument();
});

test('what is typed while a change is on its way is kept, though the sheet closes', async () => {
  installTestAutomation();
  // Nobody calls what lands in this list, so once a change is sent the output stays busy until the
  // test ends.
  await mount(<BarOfSlowOutput changes={[]} />);
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: false });
  await press('Control I/O: Off');
  await press('Data Out', 'tab');
  const values = { 'OSC data target host': 'desk', 'OSC data target port': '9107' };
  for (const [name, text] of Object.entries(values)) {
    await userEvent.clear(field(name));
    await userEvent.type(field(name), text);
  }
  // The sheet is closed straight from the port field, without leaving it first, and opened again
  // while the output is still busy.
  await userEvent.keyboard('{Escape}');
  await press('Control I/O: Off');
  for (const [name, text] of Object.entries(values)) {
    expect(String((field(name).element() as HTMLInputElement).value)).toBe(text);
  }
});

test('a change of Data Out that is on its way leaves the keyboard where it is', async () => {
  const changes: (() => void)[] = [];
  installTestAutomation();
  await mount(<BarOfSlowOutput changes={changes} />);
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: false });
  await press('Control I/O: Off');
  await press('Data Out', 'tab');
  const pressKey = async (name: string, isPressed: boolean) => {
    await userEvent.keyboard(' ');
    await expect.element(field(name)).toHaveAttribute('aria-pressed', String(isPressed));
    // The browser takes the focus from what is disabled with the next frame.
    for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
    await expect.element(field(name)).toHaveFocus();
    // Lets the output finish before the next key. With no change sent, the list would be empty and
    // this call would throw.
    changes.pop()!();
  };
  field('Enable OSC data').element().focus();
  await pressKey('Enable OSC data', true);
  // The focus isn't set again here: the second key relies on the first having left it in place.
  await pressKey('Enable OSC data', false);
  field('60 Hz OSC data update rate').element().focus();
  await pressKey('60 Hz OSC data update rate', true);
});

test('the reference is copied, and a failure shows', async () => {
  const { automation } = await open();
  await press('Copy OSC reference');
  // The first argument of the first call is the copied text.
  expect(automation.clipboard.mock.calls[0]![0]).toContain('OSC UDP: 127.0.0.1:9001');
  await expect.element(page.getByRole('button', { name: 'Copied OSC reference' })).toBeVisible();
  // The clipboard reports its failure as a result and doesn't throw, so the button has to look at
  // `ok`.
  automation.clipboard.mockResolvedValueOnce({ ok: false, reason: 'invalid-text' });
  // The button still carries the name of its success, and has to be pressed by that one.
  await press('Copied OSC reference');
  await expect.element(page.getByRole('button', { name: 'Copy OSC reference failed' })).toBeVisible();
});
