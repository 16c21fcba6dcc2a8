import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { readLight } from './pictureLight';
import { clickAwake, openTessel, removeFolder, type TesselApp, until } from './tesselApp';
import { openVirtualDisplay, type VirtualDisplay } from './virtualDisplay';

let display: VirtualDisplay;
let dataFolder: string;
let tessel: TesselApp;

const open = async () => {
  tessel = await openTessel({ env: display.env, dataFolder });
};
beforeAll(async () => {
  display = await openVirtualDisplay();
  dataFolder = mkdtempSync(join(tmpdir(), 'tessel-test-'));
  await open();
});
afterAll(async () => {
  await tessel?.quit();
  display?.close();
  removeFolder(dataFolder);
});

const button = (name: string | RegExp) => tessel.page.getByRole('button', { name, exact: true });
const readLogoSize = () => tessel.page.getByRole('spinbutton', { name: 'Logo Size value' }).inputValue();

const camera = () => tessel.page.getByRole('group', { name: 'Camera controls' });

async function findLogoSize() {
  await clickAwake(button('Toggle settings'));
  await tessel.page.getByRole('textbox', { name: 'Filter controls' }).fill('logo size');
}

test('a look found by name, seen, kept as a preset, and a view of it are all there after a restart', async () => {
  await until('the picture shines', () => readLight(display) > 0.005);
  // Twice the size is four times the light, however it has turned meanwhile.
  const isLarge = () => readLight(display) > limit;
  const limit = readLight(display) * 2;
  await findLogoSize();
  await tessel.page.getByRole('spinbutton', { name: 'Logo Size value' }).fill('2');
  await until('the picture grows', isLarge);
  await button('Clear filter').click();
  await tessel.page.getByRole('textbox', { name: 'Preset name' }).fill('Large');
  await button('Save preset').click();
  await button('Reset all').click();
  await until('the picture is small again', () => !isLarge());
  await tessel.page.getByRole('combobox', { name: 'Saved presets' }).selectOption('Large');
  await button('Close settings').click();

  await clickAwake(button('Top view'), camera());
  await clickAwake(button('Camera views'), camera());
  await tessel.page.getByRole('textbox', { name: 'View name' }).fill('From above');
  await button('Save current view').click();
  await tessel.page.getByText('From above').waitFor();

  await tessel.quit();
  await open();
  await findLogoSize();
  expect(await readLogoSize()).toBe('2');
  await button('Clear filter').click();
  expect(
    await tessel.page.getByRole('combobox', { name: 'Saved presets' }).locator('option').allInnerTexts(),
  ).toContain('Large');
  await button('Close settings').click();
  await clickAwake(button('Camera views'), camera());
  await tessel.page.getByText('From above').waitFor();
});

test('the licenses of what comes with the pages can be read there, without a network', async () => {
  await clickAwake(button('Toggle settings'));
  await button('License').click();
  await tessel.page.getByRole('dialog', { name: 'Licenses' }).getByText('three.js authors').waitFor();
  await button('Done').click();
});
