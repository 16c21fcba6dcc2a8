import { afterEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { guardKeyboard } from './keyboard';
import { createMenuBar } from './menuBar';

const MENU = [
  {
    id: 1,
    label: 'Edit',
    submenu: [
      { id: 2, label: 'Undo', shortcut: 'Ctrl+Z' },
      { id: 3, label: '' },
      { id: 4, label: 'Copy' },
    ],
  },
  { id: 5, label: 'Help', submenu: [{ id: 6, label: 'Legal…' }] },
];

const attachShadow = Element.prototype.attachShadow;
afterEach(() => {
  Element.prototype.attachShadow = attachShadow;
});

test('each key of the menu bar puts the focus on what Enter would choose, for a screen reader to read out', async () => {
  // Else nobody could look into it.
  Element.prototype.attachShadow = function (options) {
    return attachShadow.call(this, { ...options, mode: 'open' });
  };
  const focused = () => document.activeElement?.shadowRoot?.activeElement?.firstChild?.textContent;
  const choose = vi.fn();
  const menuBar = createMenuBar(choose, false);
  menuBar.setMenu(MENU);
  guardKeyboard({ menu: () => [], choose() {}, toggleMenuBar: menuBar.toggle });
  const heard: unknown[] = [];
  for (const key of [
    'F10',
    'ArrowDown',
    'ArrowDown',
    'ArrowUp',
    'ArrowRight',
    'Escape',
    'ArrowLeft',
    'ArrowUp',
  ]) {
    await userEvent.keyboard(`{${key}}`);
    heard.push(focused());
  }
  expect(heard).toEqual(['Edit', 'Undo', 'Copy', 'Undo', 'Legal…', 'Help', 'Edit', 'Copy']);
  await userEvent.keyboard('{Enter}');
  expect(choose.mock.calls).toEqual([[4]]);
});
