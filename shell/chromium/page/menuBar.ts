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
    /** The menu that the bar points at, and the entry in it; none while that menu is shut. */
    let top = 0;
    let entry: number | null = null;
    const bar = element('div', { class: 'bar', role: 'menubar' });
    const entriesOf = () => (menu[top]!.submenu ?? []).filter(({ label }) => label !== '');

    const finish = (id?: number) => {
      close?.();
      close = null;
      if (id !== undefined) choose(id);
    };
    const point = (nextTop: number, nextEntry: number | null) => {
      top = (nextTop + menu.length) % menu.length;
      const count = entriesOf().length;
      entry = nextEntry === null || count === 0 ? null : (nextEntry + count) % count;
      draw();
    };

    const drawEntry = (view: MenuView) => {
      if (view.label === '') return element('hr', { role: 'separator' });
      const index = entriesOf().indexOf(view);
      const button = element(
        'button',
        { role: 'menuitem', tabindex: '-1', class: index === entry ? 'current' : '' },
        view.label,
        element('span', {}, isMac ? writeForMac(view.shortcut ?? '') : (view.shortcut ?? '')),
      );
      button.addEventListener('click', () => finish(view.id));
      button.addEventListener('mousemove', () => index !== entry && point(top, index));
      return button;
    };
    function draw() {
      bar.replaceChildren(
        ...menu.map(({ label, submenu = [] }, index) => {
          const isCurrent = index === top;
          const isOpen = isCurrent && entry !== null;
          const button = element(
            'button',
            {
              role: 'menuitem',
              tabindex: '-1',
              class: isCurrent ? 'current' : '',
              'aria-haspopup': 'menu',
              'aria-expanded': String(isOpen),
            },
            label,
          );
          button.addEventListener('click', () => point(index, isOpen ? null : 0));
          button.addEventListener('mousemove', () => entry !== null && !isCurrent && point(index, 0));
          return element(
            'div',
            {},
            button,
            ...(isOpen
              ? [
                  element(
                    'div',
                    { class: 'menu', role: 'menu', 'aria-label': label },
                    ...submenu.map(drawEntry),
                  ),
                ]
              : []),
          );
        }),
      );
      // The innermost one, which is what a screen reader reads out.
      [...bar.querySelectorAll<HTMLElement>('.current')].at(-1)?.focus();
    }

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
        const starts = ({ label }: MenuView) => label.toLowerCase().startsWith(key.toLowerCase());
        if (entry === null) {
          const index = menu.findIndex(starts);
          if (index >= 0) point(index, 0);
        } else {
          const index = entriesOf().findIndex((view, at) => at > entry! && starts(view));
          point(top, index >= 0 ? index : Math.max(entriesOf().findIndex(starts), 0));
        }
      }
    };
    close = openOverlay({ content: bar, pressKey, dismiss: finish });
    draw();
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
