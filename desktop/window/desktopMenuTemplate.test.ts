import { expect, test, vi } from 'vitest';
import type { MenuItem } from '#shell';
import { createDesktopMenuTemplate } from './desktopMenuTemplate';

const actions = {
  onOpenLegal: vi.fn(),
  onOpenChangelog: vi.fn(),
  onReportBug: vi.fn(),
  onSendFeedback: vi.fn(),
  onCopyDiagnostics: vi.fn(),
  onCapturePerformance: vi.fn(),
};

/** A menu as people read it: one word an entry, a dash for a separator. */
const read = (items: readonly MenuItem[] = []) =>
  items.map(({ type, role, label }) => (type === 'separator' ? '-' : (label ?? role)));

const support = ['Report a Bug…', 'Send Feedback…', 'Copy Diagnostics', 'Capture Performance (10 seconds)…'];

test('macOS has the application’s own menu, with the legal terms in it', () => {
  const menus = createDesktopMenuTemplate({ ...actions, isMac: true, appName: 'Tessel Test' });
  expect(read(menus)).toEqual(['Tessel Test', 'editMenu', 'viewMenu', 'windowMenu', 'help']);
  expect(read(menus[0]?.submenu)).toEqual([
    ...['about', '-', 'Legal…', '-', 'services', '-', 'hide', 'hideOthers', 'unhide', '-', 'quit'],
  ]);
  expect(read(menus.at(-1)?.submenu)).toEqual(["What's New…", '-', ...support]);
});

test('elsewhere everything is in the Help menu', () => {
  const menus = createDesktopMenuTemplate({ ...actions, isMac: false });
  expect(read(menus)).toEqual(['editMenu', 'viewMenu', 'windowMenu', 'help']);
  const help = menus.at(-1)?.submenu ?? [];
  expect(read(help)).toEqual(["What's New…", '-', 'Legal…', '-', ...support]);
  for (const item of help) item.click?.();
  for (const action of Object.values(actions)) expect(action).toHaveBeenCalledOnce();
});

test('what has no action isn’t there, nor a separator or a menu around it', () => {
  expect(read(createDesktopMenuTemplate({ isMac: false }))).toEqual(['editMenu', 'viewMenu', 'windowMenu']);
  const { onOpenLegal, onReportBug } = actions;
  const help = createDesktopMenuTemplate({ isMac: false, onOpenLegal, onReportBug }).at(-1);
  expect(read(help?.submenu)).toEqual(['Legal…', '-', 'Report a Bug…']);
});
