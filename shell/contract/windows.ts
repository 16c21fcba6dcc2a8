import type { Rectangle } from './displays';
import type { CancelableEvent, Events } from './events';
import type { Page } from './pages';

export interface WindowOptions {
  /** Size of the page, without the window's frame. */
  readonly width: number;
  readonly height: number;
  /** Where it opens, as `getBounds()` of another has told; without, the shell chooses. */
  readonly place?: Rectangle | null;
  /** Seen until the page paints. */
  readonly backgroundColor: string;
  /** A PNG file for the window and its taskbar entry; without one, what the page names. */
  readonly icon?: string;
  /**
   * False: the window exists and its page runs at full speed, but nobody ever sees either. It shares no storage with
   * those that are seen. True by default.
   */
  readonly show?: boolean;
  /**
   * Fills the screen that lies there from its first instant, in a browser of its own. Nothing of the desktop or the
   * browser is seen, and no key but those of the page does anything.
   */
  readonly fillsScreen?: Rectangle;
  readonly bridge?: PageBridge;
}

/**
 * The script that builds what a page may use of the main process. It runs at the start of every document of the
 * window's top frame, before any page script and out of its reach, and talks through `#shell/page`.
 */
export interface PageBridge {
  /** A built classic script: `bridges/main.js` beside the main program. */
  readonly scriptPath: string;
  /** Plain data that the script finds as `page.values`. */
  readonly values?: Readonly<Record<string, unknown>>;
  /** Start-up arguments that are for this window's page, which the script finds as `page.arguments`. */
  readonly arguments?: readonly string[];
}

export type WindowEvents = {
  /** Somebody wants the window closed: its button, a key, `close()` or `quit()`. */
  close: [event: CancelableEvent];
  /** The page has unloaded and its storage is safe; `isDestroyed()` is true by now. */
  closed: [];
  /** Once for each actual change, whoever caused it. */
  'enter-full-screen': [];
  'leave-full-screen': [];
  /** The window was moved or resized, whoever did it: heard a moment later. */
  'bounds-changed': [];
};

/** What a browser draws with, as it says itself: what the machine has is no proof, since each may do without its GPU. */
export interface GraphicsDevice {
  readonly name: string;
  /** It is the processor, and everything takes its time. */
  readonly isSoftware: boolean;
}

/** One window on the desktop with one page in it. */
export interface AppWindow extends Events<WindowEvents> {
  readonly page: Page;
  /** Loads a page entry; not subject to the page's own navigation rules. Settles when it has loaded, or fails. */
  loadURL(address: string): Promise<void>;
  /** Raises "close", and closes unless that is held back. */
  close(): void;
  isDestroyed(): boolean;
  /** Its browser's name and version, such as "Chrome/140.0.7339.80"; null while none runs. */
  getBrowserVersion(): string | null;
  /** Null until its browser has told. */
  getGraphicsDevice(): GraphicsDevice | null;
  isMinimized(): boolean;
  isVisible(): boolean;
  restore(): void;
  show(): void;
  focus(): void;
  /** The window with its frame; null while nobody knows. */
  getBounds(): Rectangle | null;
  /** What was asked for last, even while the window is still on its way there. */
  isFullScreen(): boolean;
  setFullScreen(fullscreen: boolean): void;
  /** For one that fills a screen: whether it is seen all over the one that lies there. */
  isOnScreen(screen: Rectangle): Promise<boolean>;
  /** The same, once it has been brought there. */
  followScreen(screen: Rectangle): Promise<boolean>;
}
