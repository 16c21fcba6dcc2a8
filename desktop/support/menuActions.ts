import { CHANGELOG, LEGAL } from '#shared';
import type { AppWindow, Page } from '#shell';
import { pushTo } from '../rules/serveContract';
import type { DesktopMenuActions } from '../window/desktopMenuTemplate';
import { focusPrimaryWindow } from '../window/focusPrimaryWindow';

export interface DesktopMenuActionOptions {
  readonly getMainWindow: () => AppWindow | null;
}

/** What the items of the menu do that are the application's own. */
export function createDesktopMenuActions({ getMainWindow }: DesktopMenuActionOptions): DesktopMenuActions {
  /** The main window's page shows what is asked for, in front of everything else. */
  function askPage(ask: (page: Page) => void) {
    const window = getMainWindow();
    if (focusPrimaryWindow(window)) ask(window!.page);
  }
  return {
    onOpenLegal: () => askPage((page) => pushTo(page, LEGAL, 'subscribeOpenPanel', {})),
    onOpenChangelog: () => askPage((page) => pushTo(page, CHANGELOG, 'subscribeOpenPanel', {})),
  };
}
