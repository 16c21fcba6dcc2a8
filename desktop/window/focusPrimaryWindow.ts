import type { AppWindow } from '#shell';

export type FocusableWindow = Pick<
  AppWindow,
  'focus' | 'isDestroyed' | 'isMinimized' | 'isVisible' | 'restore' | 'show'
>;

/** Brings a live window to the front, wherever it is. Says whether there was one. */
export function focusPrimaryWindow(window: FocusableWindow | null): boolean {
  if (!window || window.isDestroyed()) return false;
  if (window.isMinimized()) window.restore();
  if (!window.isVisible()) window.show();
  window.focus();
  return true;
}
