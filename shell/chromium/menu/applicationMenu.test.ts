/*
 * Checks that a template of roles, separators and own entries gives the expected labels, and that
 * the ids of drawn entries lead to their actions.
 */
import { expect, test, vi } from 'vitest';
import type { MenuItem } from '../../contract';
import { createApplicationMenu } from './applicationMenu';

test('a template becomes menus with standard entries, tidy lines and its own callbacks', () => {
  const click = vi.fn();
  const template: MenuItem[] = [
    {
      label: 'Tessel',
      submenu: [
        { role: 'about' },
        { type: 'separator' },
        { role: 'services' },
        { type: 'separator' },
        { role: 'hide' },
        { type: 'separator' },
        { role: 'quit' },
        { type: 'separator' },
      ],
    },
    { role: 'editMenu' },
    { role: 'help', submenu: [{ label: 'Legal…', click }] },
  ];
  const { views, actions } = createApplicationMenu(template, 'Tessel Test');
  const labels = views.map(({ label, submenu }) => [label, submenu?.map((view) => view.label)]);
  // Services and hide have no entry here, so three lines meet between About and Quit and only the
  // first stays; the fourth, at the end, goes too.
  expect(labels).toEqual([
    ['Tessel', ['About Tessel Test', '', 'Quit Tessel Test']],
    ['Edit', ['Undo', 'Redo', '', 'Cut', 'Copy', 'Paste', 'Delete', '', 'Select All']],
    ['Help', ['Legal…']],
  ]);

  const legal = actions.get(views[2]!.submenu![0]!.id);
  (legal as () => void)();
  expect(click).toHaveBeenCalledOnce();
  // Index 4 is Copy, because the line after Redo takes index 2.
  expect(actions.get(views[1]!.submenu![4]!.id)).toEqual({ edit: 'copy' });
});
