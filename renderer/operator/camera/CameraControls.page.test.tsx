/*
 * Drives the camera controls in a real browser page, partly with the browser's own pointer and
 * keyboard and partly with events made by hand. Most tests start with openControls, which mounts
 * the controls, switches off React's act environment and hovers the pill to unfold the panel. The
 * hook after each test restores that environment and empties the storage, so saved views don't
 * reach the next one. Whether the panel is folded is read from the "Lock camera" button, which
 * exists only while it is open. The last test leaves the page aside and checks the stored views
 * directly.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { type CameraPose, DEFAULT_CAMERA_POSE } from '#engine';
import { mount } from '../../mount.fixture';
import { keepFocus } from '../../page/keepFocus';
import { CameraControls, type CameraControlsProps } from './CameraControls';
import { CAMERA_VIEWS_STORAGE_KEY, createCameraViewsStore, readCameraViews } from './cameraViews';
import '../../theme/theme.css';

// Installed once for the whole page, since the tests about focus depend on how presses treat it.
keepFocus();

/** Off while a real pointer and keyboard work the page, whose updates nobody announces. */
const actEnvironment = (isOn: boolean) => Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: isOn });
// The next mount renders inside act again, which needs the flag on.
afterEach(() => {
  actEnvironment(true);
  localStorage.clear();
});

const button = (name: string) => page.getByRole('button', { name, exact: true });

/**
 * The order matters: mounting uses act, so the flag goes off only afterwards, before the real
 * pointer moves. Props come last in the element and can replace the defaults.
 */
async function openControls(props: CameraControlsProps = {}) {
  const poseRef = { current: DEFAULT_CAMERA_POSE as CameraPose };
  // Plays the part of the host: a chosen view becomes the current pose, which the controls read
  // back through the ref.
  const onViewSelect = vi.fn((pose: CameraPose) => {
    poseRef.current = pose;
  });
  await mount(<CameraControls cameraPoseRef={poseRef} onViewSelect={onViewSelect} {...props} />);
  actEnvironment(false);
  await page.getByRole('group', { name: 'Camera controls' }).hover();
  return { poseRef, onViewSelect };
}

test('each press acts once, by pointer and by keyboard', async () => {
  const onToggleLock = vi.fn();
  await openControls({ onToggleLock });
  await button('Lock camera').click();
  // The press acts on pointerdown, and the click that follows must not act again.
  expect(onToggleLock).toHaveBeenCalledTimes(1);
  (button('Lock camera').element() as HTMLElement).focus();
  // A key makes a click without a pointer release before it, so here the click itself acts.
  await userEvent.keyboard('{Enter}');
  expect(onToggleLock).toHaveBeenCalledTimes(2);
  // Held for 900 ms, longer than the 700 ms window of CameraButton. That window counts from the
  // release, so the late click is still taken as part of the press.
  await button('Lock camera').click({ delay: 900 });
  expect(onToggleLock).toHaveBeenCalledTimes(3);
});

test('the tooltip of the pill lies on nothing that one can press', async () => {
  await openControls();
  await expect.element(button('Top view')).toBeVisible();
  const pill = page.getByRole('group', { name: 'Camera controls' }).element() as HTMLElement;
  // The tooltip is a pseudo-element that no locator can find, so its computed style is read.
  const { content, top } = getComputedStyle(pill, '::before');
  expect(content).toContain('hover to expand');
  // It has to start below the whole box that positions the pill, so that it covers none of the
  // buttons.
  expect(Number.parseFloat(top)).toBeGreaterThan((pill.offsetParent as HTMLElement).offsetHeight);
  // A title would bring up the browser's own tooltip as well.
  expect(pill.title).toBe('');
});

test('a typed position moves the camera, and what makes no view is explained', async () => {
  const { onViewSelect } = await openControls();
  await button('Type camera position').click();
  const [x, y, z] = ['x', 'y', 'z'].map((axis) => page.getByRole('textbox', { name: `Camera ${axis}` }));
  await expect.element(x!).toHaveFocus();
  // From 4.5 to 3.6 is a net change of -0.9, which fits 0.1 up and, with Shift, 1 down.
  await userEvent.keyboard('{ArrowUp}{Shift>}{ArrowDown}{/Shift}');
  await expect.element(x!).toHaveValue('3.6');
  await y!.fill('abc');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('alert')).toHaveTextContent('Enter a number for x, y and z.');
  // All zeros is the point the camera looks at, from which there is no direction to look in.
  for (const field of [x!, y!, z!]) await field.fill('0');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('alert')).toHaveTextContent('That point is where the camera looks');
  // 40 lies beyond the limit of 32 that the message names.
  await x!.fill('40');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('alert')).toHaveTextContent('stay within 32 of the center');
  await x!.fill('0');
  // A decimal comma is understood, and in the next field the number before the letters counts:
  // "7.8abc" gives 7.8, whereas "abc" alone was refused above.
  await y!.fill('0,5');
  await z!.fill('7.8abc');
  await userEvent.keyboard('{Enter}');
  expect(onViewSelect.mock.lastCall?.[0].position).toEqual({ x: 0, y: 0.5, z: 7.8 });

  // By key, the focus goes back to where typing began.
  for (let time = 0; time < 2; time++) {
    // The focus is on the edit button, so Enter opens the fields again. The second round works
    // only if the first one gave the focus back.
    await userEvent.keyboard('{Enter}');
    (button('Move camera here').element() as HTMLElement).focus();
    await userEvent.keyboard('{Enter}');
    await expect.element(page.getByRole('button', { name: /^Edit camera x/ })).toHaveFocus();
  }
});

test('a view is saved, found, replaced and deleted; Escape closes the sheet', async () => {
  const { poseRef, onViewSelect } = await openControls();
  await button('Camera views').click();
  const name = page.getByRole('textbox', { name: 'View name' });
  // The spaces around the name must go, as the button looked up below begins with plain "Close".
  await name.fill(' Close ');
  await userEvent.keyboard('{Enter}');
  // Moves the camera away first, so that choosing the view proves that the saved pose comes back
  // and not the current one.
  poseRef.current = { ...DEFAULT_CAMERA_POSE, position: { x: 0, y: 9, z: 0.5 } };
  await button('Close 4.5 · 4.5 · 4.5').click();
  expect(onViewSelect.mock.lastCall?.[0].position).toEqual(DEFAULT_CAMERA_POSE.position);
  // A name already in use turns saving into replacing.
  await name.fill('Close');
  await expect.element(button('Replace Close')).toBeVisible();
  // Deleting takes two presses; the first only asks for confirmation.
  await button('Delete Close').click();
  await button('Confirm delete Close').click();
  await expect.element(page.getByText('No saved views yet.')).toBeVisible();
  await userEvent.keyboard('{Escape}');
  expect(page.getByRole('dialog').elements()).toEqual([]);
});

test('what was opened folds away once the work in it is done elsewhere', async () => {
  await openControls();
  // A click on the body far from the controls stands for working elsewhere.
  const picture = page.elementLocator(document.body);
  await button('Camera views').click();
  // With the focus in a field, both the open sheet and the focus could keep the panel unfolded,
  // and the click outside has to end both.
  await page.getByRole('textbox', { name: 'View name' }).click();
  await picture.click({ position: { x: 5, y: 300 } });
  await expect.poll(() => button('Lock camera').elements()).toEqual([]);

  await page.getByRole('group', { name: 'Camera controls' }).hover();
  await button('Type camera position').click();
  const letter = page.getByText('y', { exact: true });
  // Pressing the letter beside a field must lead into that field and not end the typing.
  await letter.click();
  await expect.element(page.getByRole('textbox', { name: 'Camera y' })).toHaveFocus();
  await picture.click({ position: { x: 5, y: 300 } });
  await expect.poll(() => button('Lock camera').elements()).toEqual([]);
});

test('where the camera stands can be read while the controls are folded, without opening them', async () => {
  await mount(<CameraControls cameraPose={DEFAULT_CAMERA_POSE} onViewSelect={() => {}} />);
  actEnvironment(false);
  const position = page.getByRole('group', { name: 'Camera position x +4.50 y +4.50 z +4.50' });
  await expect.element(position).toBeVisible();
  const { left, top, width, height } = position.element().getBoundingClientRect();
  // The topmost element at the middle of the readout must lie outside the controls. Were it
  // inside, pointing at the numbers would count as hovering and unfold the panel.
  const pointedAt = document.elementFromPoint(left + width / 2, top + height / 2);
  expect(pointedAt?.closest('.camera-controls')).toBeNull();
});

test('a finger opens the controls, and closes them by touching something else', async () => {
  await mount(<CameraControls />);
  actEnvironment(false);
  // React derives its enter and leave events from pointerover and pointerout, so those two have to
  // bubble.
  const touch = (type: string, target: Element) =>
    target.dispatchEvent(new PointerEvent(type, { pointerType: 'touch', bubbles: true }));
  const pill = page.getByRole('group', { name: 'Camera controls' }).element();
  // A whole tap, ending with the pointerout of the lifted finger, after which the panel must still
  // be open.
  for (const type of ['pointerover', 'pointerdown', 'pointerup', 'pointerout']) touch(type, pill);
  await expect.element(button('Lock camera')).toBeVisible();
  touch('pointerdown', document.body);
  await expect.poll(() => button('Lock camera').elements()).toEqual([]);
});

test('the pill moves with a drag and goes home with a double click', async () => {
  await openControls();
  const pill = page.getByRole('group', { name: 'Camera controls' });
  const left = () => pill.element().getBoundingClientRect().left;
  const home = left();
  const point = (type: string, clientX: number) =>
    pill.element().dispatchEvent(new PointerEvent(type, { clientX, clientY: 10, bubbles: true, button: 0 }));
  // A move of 3 pixels is not a drag yet; at 160 the pill has followed by the full 60.
  point('pointerdown', 100);
  point('pointermove', 103);
  await expect.poll(left).toBe(home);
  point('pointermove', 160);
  point('pointerup', 160);
  await expect.poll(left).toBe(home + 60);
  point('pointerdown', 160);
  // From 160 to -900 is -1060, which with the earlier 60 would put the pill at -1000. It stops 100
  // left of home.
  point('pointermove', -900);
  point('pointerup', -900);
  await expect.poll(left).toBe(home - 100);
  await pill.dblClick();
  await expect.poll(left).toBe(home);
});

test('stored views are read with care, and a full storage keeps the list', () => {
  const pose = DEFAULT_CAMERA_POSE;
  // The first name is trimmed and cut to 40 characters, and its unusable time becomes 0. Of the
  // two equal names the entry with 2 stays. A view placed on its own target and the null are
  // dropped.
  const stored = [
    { name: ` ${'n'.repeat(45)}`, createdAt: 'then', pose },
    { name: 'Twice', createdAt: 2, pose },
    { name: 'Twice', createdAt: 1, pose },
    { name: 'Nowhere', pose: { ...pose, position: pose.target } },
    null,
  ];
  localStorage.setItem(CAMERA_VIEWS_STORAGE_KEY, JSON.stringify(stored));
  expect(readCameraViews(localStorage).map(({ name, createdAt }) => [name, createdAt])).toEqual([
    ['n'.repeat(40), 0],
    ['Twice', 2],
  ]);
  // Reads the real storage but refuses every write.
  const full = {
    getItem: (key: string) => localStorage.getItem(key),
    removeItem() {},
    setItem() {
      throw new Error('full');
    },
  };
  const store = createCameraViewsStore({ storage: full });
  // The failed write makes the deletion report false, and the snapshot still holds both views
  // along with the mark of the failure.
  expect(store.deleteView('Twice')).toBe(false);
  expect(store.getSnapshot()).toMatchObject({ writeFailed: true, views: { length: 2 } });
  store.dispose();
});
