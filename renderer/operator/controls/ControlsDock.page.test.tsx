/*
 * Works the settings dock in a real browser, with clicks and keys, and checks both what the page
 * shows and what the store holds. Each test starts with an empty localStorage, a new store and the
 * default camera pose. openSidebar mounts the dock around that store, switches React's act
 * environment off and opens the settings; afterEach switches it on again. Tests also write to the
 * store directly, to prepare presets or to play a change that comes from elsewhere.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { cdp, page, userEvent } from 'vitest/browser';
import { type CameraPose, DEFAULT_CAMERA_POSE } from '#engine';
import { mount } from '../../mount.fixture';
import { keepFocus } from '../../page/keepFocus';
import { ControlsStoreProvider } from '../../state/controlsContext';
import { createControlsStore } from '../../state/controlsStore';
import { CameraPoseReaderContext } from '../../visualizer/scene/cameraSync';
import { ControlsDock, type ControlsDockProps } from './ControlsDock';
import '../../theme/theme.css';

keepFocus();

let store: ReturnType<typeof createControlsStore>;
let pose: CameraPose;
beforeEach(() => {
  // Cleared before the store is made, so that the store can't start from what an earlier test left
  // behind.
  localStorage.clear();
  store = createControlsStore();
  pose = DEFAULT_CAMERA_POSE;
});
afterEach(() => {
  vi.restoreAllMocks();
  store.dispose();
  actEnvironment(true);
});

/** Off while a real pointer and keyboard work the page, whose updates nobody announces. */
const actEnvironment = (isOn: boolean) => Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: isOn });

async function openSidebar(props: Partial<ControlsDockProps> = {}) {
  // readPose looks at the variable when it is called, so a test moves the camera by assigning to
  // pose. Applying a pose does nothing here.
  const reader = { readPose: () => pose, applyPose() {} };
  await mount(
    <ControlsStoreProvider store={store}>
      <CameraPoseReaderContext value={reader}>
        <ControlsDock onShowUiInFullscreenChange={() => {}} surface="listener" {...props} />
      </CameraPoseReaderContext>
    </ControlsStoreProvider>,
  );
  actEnvironment(false);
  await page.getByRole('button', { name: 'Toggle settings' }).click();
}

/**
 * A string must match the whole name. Folder buttons are looked up with a pattern, because their
 * name also holds the number of controls.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
/**
 * A function, so each expectation reads the state as it is then.
 */
const controls = () => store.getSnapshot().controlsState;

test('a control is found by name, typed, and keeps what was typed within its bounds', async () => {
  await openSidebar();
  const filter = page.getByRole('textbox', { name: 'Filter controls' });
  await filter.fill('density');
  const field = page.getByRole('spinbutton', { name: 'Material Density value' });
  await field.fill('2.5');
  expect(controls().densityGain).toBe(2.5);
  // The store gets the value held to the upper bound of 4 while typing goes on; the field is
  // checked for it after it is left.
  await field.fill('9');
  expect(controls().densityGain).toBe(4);
  await userEvent.tab();
  await expect.element(field).toHaveValue('4');

  await field.click();
  // Two steps down from 4 end at 3.98, so one step is 0.01.
  await userEvent.keyboard('{ArrowDown}{ArrowDown}');
  expect(controls().densityGain).toBe(3.98);
  // A lone comma is read as a decimal point. With a point after it, the comma separates thousands:
  // 1,234.5 is far above the bound and ends as 4.
  await field.fill('1,5');
  expect(controls().densityGain).toBe(1.5);
  await field.fill('1,234.5');
  expect(controls().densityGain).toBe(4);

  // Somebody types while a controller turns the same control: the newer value shows, and leaving changes nothing.
  await field.fill('3');
  store.updateControl('densityGain', 1);
  await expect.element(field).toHaveValue('1');
  await userEvent.tab();
  expect(controls().densityGain).toBe(1);
  store.updateControl('densityGain', 4);

  await field.click();
  // An empty field has no number to keep. The wheel takes the focus away, and the field shows the
  // stored 4 again.
  await field.fill('');
  field.element().dispatchEvent(new WheelEvent('wheel', { deltaY: 20 }));
  await expect.element(field).toHaveValue('4');
  expect(document.activeElement).not.toBe(field.element());

  // The space at the end is missing from the message, so the filter is trimmed.
  await filter.fill('zzz ');
  await expect.element(page.getByText('No controls match “zzz”.')).toBeVisible();
  // The first Escape only empties the filter. The second, with nothing left to clear, closes the
  // sidebar and gives the focus back to its button.
  await userEvent.keyboard('{Escape}');
  await expect.element(filter).toHaveValue('');
  await userEvent.keyboard('{Escape}');
  await expect.element(button('Toggle settings')).toHaveFocus();
});

test('every kind of control writes its own kind of value', async () => {
  await openSidebar();
  await page.getByRole('switch', { name: 'HUD' }).click();
  expect(controls().performanceHudEnabled).toBe(true);
  await button(/^Performance/).click();
  await page.getByRole('radio', { name: 'Auto' }).click();
  // Left and then right comes back to Auto. Since arrows choose as well as move, focus and stored
  // value must agree at the end.
  await userEvent.keyboard('{ArrowLeft}{ArrowRight}');
  await expect.element(page.getByRole('radio', { name: 'Auto' })).toHaveFocus();
  expect(controls().renderQualityPreset).toBe('auto');
  await button(/^Appearance/).click();
  await page.getByRole('combobox', { name: 'Color Mode' }).selectOptions('static');
  await page.getByLabelText('Volume Color', { exact: true }).fill('#ff8800');
  expect(controls().volumeColor).toBe('#ff8800');
  await button('Reset all').click();
  expect(controls()).toMatchObject({ colorMode: 'spectral', renderQualityPreset: 'max-quality' });
});

test('every press on a slider or a switch counts, however slowly frames come', async () => {
  await openSidebar();
  await button(/^Volume/).click();
  // Frames are booked but never run, so a change that waited for one would not reach the store.
  vi.spyOn(window, 'requestAnimationFrame').mockReturnValue(1);
  (page.getByRole('slider', { name: 'Max Samples slider' }).element() as HTMLElement).focus();
  await userEvent.keyboard('{ArrowRight}{ArrowRight}{ArrowRight}');
  expect(controls().raymarchSteps).toBe(73);
  (page.getByRole('switch', { name: 'HUD' }).element() as HTMLElement).focus();
  // On and off again. If the second press still saw the value from before the first, this would
  // end as true.
  await userEvent.keyboard('[Space][Space]');
  expect(controls().performanceHudEnabled).toBe(false);
});

test('settings that a key opens have the focus, however often, and give it back', async () => {
  await openSidebar();
  // The sidebar stays mounted once opened, so taking the focus can't depend on mounting; the
  // second round shows that it works repeatedly.
  for (let time = 0; time < 2; time++) {
    await userEvent.keyboard('{Escape}');
    await expect.element(button('Toggle settings')).toHaveFocus();
    // Once it has gone out of sight.
    await expect.poll(() => page.getByRole('complementary', { name: 'Settings' }).elements()).toEqual([]);
    // Works only because the focus has come back to the settings button.
    await userEvent.keyboard('{Enter}');
    await expect.element(page.getByRole('complementary', { name: 'Settings' })).toHaveFocus();
  }
});

test('help opens for the keyboard at once, and Escape closes it before the sidebar', async () => {
  await openSidebar();
  await button(/^Volume/).click();
  // Focused without a pointer, so hovering can't be what opens the tooltip.
  (button('Show help for Shape').element() as HTMLElement).focus();
  await expect.element(page.getByRole('tooltip')).toBeVisible();
  await userEvent.keyboard('{Escape}');
  // Checked without waiting: the tooltip must be gone by the time the key press is done.
  expect(page.getByRole('tooltip').elements()).toEqual([]);
  await expect.element(button('Close settings')).toBeVisible();
});

test('a look is saved, left, recalled with its angle, renamed, given a slot and deleted', async () => {
  await openSidebar({ presetSlotsVisible: true });
  await expect.element(page.getByText('No presets yet')).toBeVisible();
  const name = page.getByRole('textbox', { name: 'Preset name' });
  store.updateControl('densityGain', 2);
  await name.fill('Calm');
  await userEvent.keyboard('{Enter}');
  await name.fill('Other');
  await userEvent.keyboard('{Enter}');
  const saved = page.getByRole('combobox', { name: 'Saved presets' });
  store.updateControl('densityGain', 1);
  // The values no longer match the preset, so none is shown as selected.
  await expect.element(saved).toHaveValue('');
  await saved.selectOptions('Calm');
  expect(controls().densityGain).toBe(2);

  await page.getByRole('switch', { name: 'Recall camera' }).click();
  // Calm was saved with the default pose, so this position counts as moved and brings up the
  // restore button.
  pose = { ...pose, position: { x: 1, y: 2, z: 3 } };
  await button('Camera moved. Restore Calm').click();

  await button('Manage').click();
  await button('Rename Calm').click();
  // The name is taken, so the rename is refused with an alert; the field stays open for the next
  // try.
  await userEvent.fill(page.getByRole('textbox', { name: 'Rename Calm' }), 'Other');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('alert')).toHaveTextContent('A preset named "Other" already exists.');
  await userEvent.fill(page.getByRole('textbox', { name: 'Rename Calm' }), 'Still');
  await userEvent.keyboard('{Enter}');
  await page.getByRole('textbox', { name: 'Slot for Still' }).click();
  // As a Japanese keyboard writes it.
  await cdp().send('Input.imeSetComposition', { text: '２', selectionStart: 1, selectionEnd: 1 });
  await cdp().send('Input.insertText', { text: '２' });
  await userEvent.keyboard('{Enter}');
  // The full-width digit is stored as the ordinary number 2.
  expect(store.getSnapshot().presets.map(({ name: label, slot }) => [label, slot])).toEqual([
    ['Other', 1],
    ['Still', 2],
  ]);

  await page.getByRole('checkbox', { name: 'Select all presets' }).click();
  // Deleting takes two presses: the first only turns the button into its own confirmation.
  await button('Delete 2 presets').click();
  await button('Confirm: delete 2 presets').click();
  await expect.element(page.getByText('No presets yet')).toBeVisible();
});

test('a long preset name leaves every button in the sidebar', async () => {
  store.setPresetName('Long '.repeat(30));
  store.savePreset();
  await openSidebar();
  const body = document.querySelector('.controls-body')!;
  // The two widths are equal as long as nothing sticks out sideways.
  expect(body.scrollWidth).toBe(body.clientWidth);
  await button('Manage').click();
  expect(body.scrollWidth).toBe(body.clientWidth);
});

test('Escape closes what is innermost: a name, the manager, the sidebar', async () => {
  store.setPresetName('Calm');
  store.savePreset();
  await openSidebar();
  await button('Manage').click();
  // Three layers are open now, and each Escape below may close just one.
  await button('Rename Calm').click();
  await userEvent.keyboard('{Escape}');
  expect(page.getByRole('textbox', { name: 'Rename Calm' }).elements()).toEqual([]);
  await userEvent.keyboard('{Escape}');
  await expect.element(button('Manage')).toBeVisible();
  await expect.element(button('Close settings')).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(button('Toggle settings')).toBeVisible();
});

test('a tick follows its preset to a new name, and stays off the next bearer of the old one', async () => {
  for (const name of ['First', 'Second']) {
    store.setPresetName(name);
    store.savePreset();
  }
  await openSidebar();
  await button('Manage').click();
  await page.getByRole('checkbox', { name: 'Select First' }).click();
  // The order matters: First has to be free before Second can take it. A tick remembered by name
  // alone would end on the new First.
  for (const [from, to] of [
    ['First', 'Third'],
    ['Second', 'First'],
  ] as const) {
    await button(`Rename ${from}`).click();
    await userEvent.fill(page.getByRole('textbox', { name: `Rename ${from}` }), to);
    await userEvent.keyboard('{Enter}');
  }
  await expect.element(page.getByRole('checkbox', { name: 'Select Third' })).toBeChecked();
  await expect.element(page.getByRole('checkbox', { name: 'Select First' })).not.toBeChecked();
});
