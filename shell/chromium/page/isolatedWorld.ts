// The shell's own half in every document, in an isolated world that page scripts can't reach. It runs first, then
// the window's bridge script, then `pageWorld`, and only then the page's own scripts.
import type { PageShell } from '../../page';
import type {
  DocumentSettings,
  MenuView,
  ShellEvent,
  ShellOrder,
  StoredChanges,
  StoredTexts,
} from '../documentMessages';
import { createPageFrames } from '../frames/page/pageFrames';
import { guardBrowserHabits } from './browserHabits';
import { createDocumentLink } from './documentLink';
import { guardFrozenPage } from './frozenPage';
import { type KeptStorage, keepStorage } from './keepStorage';
import { guardKeyboard } from './keyboard';
import { guardLeaving } from './leaving';
import { borrow } from './membrane';
import { createMenuBar } from './menuBar';
import { showMessageBox } from './messageBox';
import { createPortRelay } from './portRelay';

declare global {
  var shellSettings: DocumentSettings;
  var shellPage: PageShell;
  /** Gives the page what is stored; for those alone whose storage outlives their browser. */
  var shellStored: (texts: StoredTexts) => void;
}

/** What the page's own world gets: the bridge's records, and the way its window requests take. */
export interface PageWorldParts {
  readonly exposed: Readonly<Record<string, unknown>>;
  readonly openWindow: (address: string) => void;
}

/** What the page's own world gives back. */
export type PlaceStorage = (storage: KeptStorage) => void;

function reportView(report: (event: ShellEvent) => void) {
  const fullscreen = matchMedia('(display-mode: fullscreen)');
  const tell = () =>
    report({
      kind: 'view',
      isFullscreen: fullscreen.matches,
      isVisible: document.visibilityState === 'visible',
      hasFocus: document.hasFocus(),
    });
  fullscreen.addEventListener('change', tell);
  document.addEventListener('visibilitychange', tell);
  for (const type of ['focus', 'blur']) window.addEventListener(type, tell);
  tell();
  return tell;
}

// An embedded document has no way to the main process, and so no shell behind its keys and links either.
if (window === window.top) {
  const settings = globalThis.shellSettings;
  const relay = createPortRelay('/.shell/portRelayWorker.js');
  const frames = createPageFrames({ workerAddress: '/.shell/frameWorker.js', hasGpu: settings.hasGpu });
  const exposed: Record<string, unknown> = {};
  let menu: readonly MenuView[] = [];
  /** What takes each question away. */
  const boxes = new Map<number, () => void>();
  let hearStored = (_: StoredChanges) => {};

  const link = createDocumentLink({ settings, relay, obey });
  const openWindow = (address: string) => link.report({ kind: 'window-wanted', address: String(address) });
  const choose = (id: number) => link.report({ kind: 'menu-choice', id });
  const menuBar = createMenuBar(choose, settings.platform === 'darwin');

  function obey(order: ShellOrder) {
    if (order.kind === 'connect-port') relay.connect(order.port);
    else if (order.kind === 'connect-frames') frames.connect(settings.socketAddress + order.token);
    else if (order.kind === 'reload') location.reload();
    else if (order.kind === 'stored-elsewhere') hearStored(order.changes);
    else if (order.kind === 'set-menu') menuBar.setMenu((menu = order.menu));
    else if (order.kind === 'hide-box') {
      boxes.get(order.id)?.();
      boxes.delete(order.id);
    } else {
      const { id, box } = order;
      const show = () => {
        if (!boxes.has(id)) return;
        boxes.set(
          id,
          showMessageBox(box, (button) => link.report({ kind: 'box-answer', id, button })),
        );
        link.report({ kind: 'box-shown', id });
      };
      boxes.set(id, () => {});
      if (document.readyState === 'loading') addEventListener('DOMContentLoaded', show, { once: true });
      else show();
    }
  }

  guardKeyboard({ menu: () => menu, choose, toggleMenuBar: menuBar.toggle });
  guardBrowserHabits(openWindow);
  if (settings.guardAddress !== undefined) guardFrozenPage(settings.guardAddress);
  guardLeaving((address) => link.report({ kind: 'navigation-wanted', address }));
  link.onReconnect(reportView(link.report));

  function keepStored(texts: StoredTexts) {
    const tell = (changes: StoredChanges) => link.report({ kind: 'stored', changes });
    const { hear, tellAgain, ...storage } = keepStorage(texts, tell);
    hearStored = hear;
    link.onReconnect(tellAgain);
    return storage;
  }

  globalThis.shellPage = {
    platform: settings.platform,
    hasGpu: settings.hasGpu,
    values: settings.values,
    arguments: settings.arguments,
    invoke: (channel, ...args) => link.request(channel, args),
    send: (channel, ...args) => link.message(channel, args, []),
    sendWithPorts: link.message,
    subscribe: link.subscribe,
    onReconnect: link.onReconnect,
    receiveTextures: frames.receive,
    takeFrame: frames.take,
    expose(key, record) {
      exposed[key] = record;
    },
  };

  window.addEventListener(
    'shell-page-world',
    (event) => {
      event.stopImmediatePropagation();
      const receive = borrow((event as FocusEvent).relatedTarget!);
      const placeStorage = receive({ exposed, openWindow } satisfies PageWorldParts) as PlaceStorage;
      globalThis.shellStored = (texts) => placeStorage(keepStored(texts));
    },
    { once: true },
  );
}
