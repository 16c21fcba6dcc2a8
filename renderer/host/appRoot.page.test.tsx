/*
 * Mounts the whole page over stored settings with unknown choice values and checks that the
 * controls end up at their defaults.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { CONTROL_DEFINITIONS, getDefaultControlValues } from '#engine';
import { mount } from '../mount.fixture';
import { SETTINGS_STORAGE_KEY } from '../state/storedSettings';
import { AppRoot } from './AppRoot';

afterEach(() => {
  localStorage.clear();
  // The test switches this flag off, and `act` needs it on again afterwards.
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
});

test('the page starts with the defaults where it finds words that only another version knows', async () => {
  // Only controls with a text default get the unknown word.
  const choices = CONTROL_DEFINITIONS.filter(({ defaultValue }) => typeof defaultValue === 'string');
  const controls = Object.fromEntries(choices.map(({ key }) => [key, 'from a newer version']));
  localStorage.setItem(SETTINGS_STORAGE_KEY, JSON.stringify({ version: 6, controls }));

  const page = await mount(<AppRoot />);
  // The canvas appears through updates outside `act`; with the flag off React does not warn about
  // them.
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: false });
  await vi.waitFor(() => expect(page.querySelector('canvas')).not.toBeNull());
  const debug = (globalThis as { __tesselControls?: { getState(): unknown } }).__tesselControls;
  expect(debug?.getState()).toEqual(getDefaultControlValues());
});
