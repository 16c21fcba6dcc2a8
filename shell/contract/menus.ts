/** What an item does by the platform's own custom, with its usual label and shortcut. */
export type MenuRole =
  | 'about'
  | 'services'
  | 'hide'
  | 'hideOthers'
  | 'unhide'
  | 'quit'
  | 'editMenu'
  | 'viewMenu'
  | 'windowMenu'
  | 'help';

/** One entry of a menu. Role "help" together with a submenu marks the Help menu. */
export interface MenuItem {
  readonly type?: 'separator';
  readonly role?: MenuRole;
  readonly label?: string;
  readonly submenu?: readonly MenuItem[];
  readonly click?: () => void;
}
