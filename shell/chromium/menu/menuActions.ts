/*
 * Keeps the current application menu, hands it to windows and carries out what people choose in
 * it. A new template is drawn once and sent to every window, and a window can also be given the
 * menu by itself. A choice comes back as an id: the item's own callback runs directly, while a
 * shell action goes to the window where it was chosen, except quitting, which concerns the whole
 * application.
 */
import type { Application, MenuItem } from '../../contract';
import type { LiveWindow } from '../windows/appWindow';
import { type ApplicationMenu, createApplicationMenu } from './applicationMenu';
import type { RoleAction } from './roleMenus';

/** The one application menu: drawn in every window, obeyed in the one where people chose. */
interface MenuActions {
  setTemplate(template: readonly MenuItem[] | null): void;
  /** Gives a window's new document the menu to draw. */
  give(window: LiveWindow): void;
  choose(id: number, window: LiveWindow): void;
}

interface MenuActionsOptions {
  readonly app: () => Application;
  readonly windows: () => Iterable<LiveWindow>;
  readonly showAbout: (window: LiveWindow) => void;
}

export function createMenuActions({ app, windows, showAbout }: MenuActionsOptions): MenuActions {
  let menu: ApplicationMenu | null = null;

  const give = ({ live }: LiveWindow) => live.order({ kind: 'set-menu', menu: menu?.views ?? [] });

  function act(action: RoleAction, live: LiveWindow) {
    const { window } = live;
    if ('edit' in action) return live.live.edit(action.edit);
    if (action.act === 'reload') window.page.reload();
    else if (action.act === 'toggle-fullscreen') window.setFullScreen(!window.isFullScreen());
    else if (action.act === 'minimize') live.minimize();
    else if (action.act === 'close') window.close();
    else if (action.act === 'about') showAbout(live);
    else app().quit();
  }

  return {
    give,
    setTemplate(template) {
      // A null template leaves no menu, and the windows are then sent an empty list.
      menu = template && createApplicationMenu(template, app().getName());
      for (const window of windows()) give(window);
    },
    choose(id, window) {
      // An id without an action, or a choice while there is no menu, does nothing.
      const action = menu?.actions.get(id);
      if (typeof action === 'function') action();
      else if (action) act(action, window);
    },
  };
}
