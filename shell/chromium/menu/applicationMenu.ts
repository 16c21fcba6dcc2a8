/*
 * Turns a menu template into the views to draw and a map from each view's id to what choosing it
 * does. `drawItem` goes through the template recursively, and every view gets its id from `draw`,
 * which fills the map in the same step. Lines that no longer separate anything are then taken out
 * of submenus that the template spells out.
 */
import type { MenuItem } from '../../contract';
import type { MenuView } from '../documentMessages';
import { ROLE_MENUS, type RoleAction, type RoleEntry, roleEntries } from './roleMenus';

/** A menu template as it is drawn, and what each choice does. */
export interface ApplicationMenu {
  readonly views: readonly MenuView[];
  /** The item's own callback, or an action the shell knows; undefined for an unknown id. */
  readonly actions: ReadonlyMap<number, (() => void) | RoleAction>;
}

export function createApplicationMenu(template: readonly MenuItem[], appName: string): ApplicationMenu {
  const actions = new Map<number, (() => void) | RoleAction>();
  const singles = roleEntries(appName);

  const draw = (
    label: string,
    action: (() => void) | RoleAction | undefined,
    rest: Partial<MenuView> = {},
  ) => {
    // Ids count from 1. Submenus are drawn before the entry that holds them, so a menu with two
    // entries gets 3 and its entries 1 and 2. Lines and menu heads take ids too, with an action
    // that does nothing.
    const id = actions.size + 1;
    actions.set(id, action ?? (() => {}));
    return { id, label, ...rest };
  };
  const drawEntry = (entry: RoleEntry | null): MenuView => {
    if (!entry) return draw('', undefined);
    const { label, action, ...rest } = entry;
    return draw(label, action, rest);
  };
  const drawItem = (item: MenuItem): MenuView[] => {
    if (item.type === 'separator') return [drawEntry(null)];
    // A submenu of its own goes before the role, which then only lends `help` its label.
    if (item.submenu) {
      const label = item.label ?? (item.role === 'help' ? 'Help' : '');
      return [draw(label, undefined, { submenu: tidy(item.submenu.flatMap(drawItem)) })];
    }
    if (!item.role) return [draw(item.label ?? '', item.click)];
    const menu = ROLE_MENUS[item.role];
    if (menu) return [draw(menu.label, undefined, { submenu: menu.entries.map(drawEntry) })];
    const single = singles[item.role];
    return single ? [drawEntry(single)] : [];
  };
  // Lines stand only between entries: what they separated may not exist here.
  const tidy = (views: readonly MenuView[]) =>
    views.filter(({ label }, index) => {
      // This looks at the unfiltered list, so the first of several adjacent lines stays.
      const before = views[index - 1];
      const isLast = views.slice(index).every((view) => view.label === '');
      return label !== '' || (before !== undefined && before.label !== '' && !isLast);
    });

  return { views: template.flatMap(drawItem), actions };
}
