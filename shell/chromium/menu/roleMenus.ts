import type { MenuRole } from '../../contract';

/** What an entry does when the shell itself knows how. */
export type RoleAction =
  | { readonly edit: string }
  | { readonly act: 'reload' | 'toggle-fullscreen' | 'minimize' | 'close' | 'about' | 'quit' };

/** An entry of a standard menu; a missing one is a line between others. */
export interface RoleEntry {
  readonly label: string;
  readonly shortcut?: string;
  /** The browser acts on the shortcut by itself. */
  readonly isNative?: boolean;
  readonly action: RoleAction;
}

interface RoleMenu {
  readonly label: string;
  readonly entries: readonly (RoleEntry | null)[];
}

const edit = (label: string, shortcut: string, command: string): RoleEntry => ({
  label,
  shortcut,
  isNative: true,
  action: { edit: command },
});

/** The standard menus. */
export const ROLE_MENUS: Partial<Record<MenuRole, RoleMenu>> = {
  editMenu: {
    label: 'Edit',
    entries: [
      edit('Undo', 'Ctrl+Z', 'undo'),
      edit('Redo', 'Ctrl+Shift+Z', 'redo'),
      null,
      edit('Cut', 'Ctrl+X', 'cut'),
      edit('Copy', 'Ctrl+C', 'copy'),
      edit('Paste', 'Ctrl+V', 'paste'),
      edit('Delete', 'Delete', 'delete'),
      null,
      edit('Select All', 'Ctrl+A', 'selectAll'),
    ],
  },
  viewMenu: {
    label: 'View',
    entries: [
      { label: 'Reload', shortcut: 'Ctrl+R', action: { act: 'reload' } },
      null,
      { label: 'Toggle Full Screen', shortcut: 'F11', isNative: true, action: { act: 'toggle-fullscreen' } },
    ],
  },
  windowMenu: {
    label: 'Window',
    entries: [
      { label: 'Minimize', shortcut: 'Ctrl+M', action: { act: 'minimize' } },
      { label: 'Close', shortcut: 'Ctrl+W', action: { act: 'close' } },
    ],
  },
};

/**
 * Single entries, named after the application. The others that a platform may know (services, hiding applications)
 * belong to a menu bar that this shell doesn't own.
 */
export const roleEntries = (appName: string): Partial<Record<MenuRole, RoleEntry>> => ({
  about: { label: `About ${appName}`, action: { act: 'about' } },
  quit: { label: `Quit ${appName}`, shortcut: 'Ctrl+Q', action: { act: 'quit' } },
});
