import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { guardKeyboard } from './keyboard';

test('the browser gets the keys that edit, and on a Mac those that hide windows, but none of its own', async () => {
  guardKeyboard({ menu: () => [], choose() {}, toggleMenuBar() {} });
  const passed: string[] = [];
  window.addEventListener('keydown', ({ code, defaultPrevented }) => {
    if (code.startsWith('Key') && !defaultPrevented) passed.push(code);
  });
  const press = (held: string, keys: string) => userEvent.keyboard(`{${held}>}${keys}{/${held}}`);
  await press('Control', 'chp');
  await press('Meta', 'hp');
  expect(passed).toEqual(['KeyC', 'KeyH']);
});
