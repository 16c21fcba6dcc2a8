import type { MenuView } from '../documentMessages';
import { element, type OverlayKey, openOverlay } from './overlay';

/** The application menu, drawn over the page's top edge while people use it. */
interface MenuBar {
  setMenu(menu: readonly MenuView[]): void;
  toggle(): void;
}

/** On a Mac people know "Ctrl+Shift+Z" as "⇧⌘Z", and F11 is the system's own. */
const writeForMac = (shortcut: string) =>
  shortcut === 'F11' ? '' : shortcut.replace(/^Ctrl\+(Shift\+)?/, (_, shift) => (shift ? '⇧⌘' : '⌘'));

export function createMenuBar(choose: (id: number) => void, isMac: boolean): MenuBar {
  let menu: readonly MenuView[] = [];
  let close: (() => void) | null = null;

  function open() {
    if (menu.length === 0) return;
    const finish = (id?: number) => {
      close?.();
      close = null;
      if (id !== undefined) choose(id);
    };
    const drawEntry = ({ id, label, shortcut = '' }: MenuView) => {
      const keys = element('span', {}, isMac ? writeForMac(shortcut) : shortcut);
      const button = element('button', { role: 'menuitem', tabindex: '-1' }, label, keys);
      button.addEventListener('click', () => finish(id));
      return { id, label, button };
    };
    // Drawn once: a screen reader says nothing of the next entry where the one that it stood on is gone.
    const menus = menu.map(({ label, submenu = [] }, index) => {
      const button = element('button', { role: 'menuitem', tabindex: '-1', 'aria-haspopup': 'menu' }, label);
      button.addEventListener('click', () => point(index, index === top && entry !== null ? null : 0));
      button.addEventListener('mousemove', () => entry !== null && index !== top && point(index, 0));
      const drawn = submenu.map((view) => (view.label === '' ? null : drawEntry(view)));
      const entries = drawn.filter((shown) => shown !== null);
      for (const [at, shown] of entries.entries())
        shown.button.addEventListener('mousemove', () => at !== entry && point(index, at));
      const lines = drawn.map((shown) => shown?.button ?? element('hr', { role: 'separator' }));
      const list = element('div', { class: 'menu', role: 'menu', 'aria-label': label }, ...lines);
      return { label, button, entries, list };
    });
    const bar = element(
      'div',
      { class: 'bar', role: 'menubar' },
      ...menus.map(({ button, list }) => element('div', {}, button, list)),
    );

    /** The menu that the bar points at, and the entry in it; none while that menu is shut. */
    let top = 0;
    let entry: number | null = null;
    const entriesOf = () => menus[top]!.entries;
    const point = (nextTop: number, nextEntry: number | null) => {
      top = (nextTop + menus.length) % menus.length;
      const count = entriesOf().length;
      entry = nextEntry === null || count === 0 ? null : (nextEntry + count) % count;
      const path = [menus[top]!.button, ...(entry === null ? [] : [entriesOf()[entry]!.button])];
      for (const [index, { button, list }] of menus.entries()) {
        list.hidden = index !== top || entry === null;
        button.ariaExpanded = String(!list.hidden);
      }
      for (const button of bar.querySelectorAll('button'))
        button.classList.toggle('current', path.includes(button));
      path.at(-1)!.focus();
    };

    const pressKey = ({ key }: OverlayKey) => {
      if (key === 'ArrowLeft') point(top - 1, entry === null ? null : 0);
      else if (key === 'ArrowRight') point(top + 1, entry === null ? null : 0);
      else if (key === 'ArrowDown') point(top, entry === null ? 0 : entry + 1);
      else if (key === 'ArrowUp') point(top, entry === null ? -1 : entry - 1);
      else if (key === 'Escape' && entry !== null) point(top, null);
      else if (key === 'Escape' || key === 'F10' || key === 'Tab') finish();
      else if (key === 'Enter' || key === ' ') {
        if (entry === null) point(top, 0);
        else finish(entriesOf()[entry]!.id);
      } else if (key.length === 1) {
        const starts = ({ label }: Pick<MenuView, 'label'>) =>
          label.toLowerCase().startsWith(key.toLowerCase());
        if (entry === null) {
          const index = menus.findIndex(starts);
          if (index >= 0) point(index, 0);
        } else {
          const index = entriesOf().findIndex((shown, at) => at > entry! && starts(shown));
          point(top, index >= 0 ? index : Math.max(entriesOf().findIndex(starts), 0));
        }
      }
    };
    close = openOverlay({ content: bar, pressKey, dismiss: finish });
    point(0, null);
  }

  return {
    setMenu(next) {
      menu = next;
    },
    toggle() {
      if (!close) return open();
      close();
      close = null;
    },
  };
}
