import type { AppWindow, Rectangle, WindowEvents, WindowOptions } from '../../api';
import type { BrowserHost, BrowserPage } from '../browser/browserHost';
import type { ShellEvent } from '../documentMessages';
import { createEvents, isHeldBack } from '../events';
import type { LivePage } from '../pages/page';

/** The public window, and what only the shell does with it. */
export interface LiveWindow {
  readonly window: AppWindow;
  readonly live: LivePage;
  /** Settles when the window has closed; null when somebody held it back. */
  requestClose(): Promise<void> | null;
}

export interface LiveWindowOptions {
  readonly options: WindowOptions;
  readonly host: BrowserHost;
  readonly createPage: (hear: (event: ShellEvent) => void) => LivePage;
  readonly toServed: (address: string) => string;
  /** The browser could not be started. */
  readonly failed: (error: Error) => void;
  readonly closed: () => void;
}

type WindowState = 'normal' | 'minimized' | 'fullscreen';

export function createLiveWindow(context: LiveWindowOptions): LiveWindow {
  const { options, host } = context;
  const { events, emit } = createEvents<WindowEvents>();
  const live = context.createPage(hear);
  const isShown = options.show ?? true;

  let destroyed = false;
  let firstAddress: string | null = null;
  let opened: BrowserPage | null = null;
  /** What was asked for, and what the page last reported. */
  let wantsFullscreen = false;
  let isFullscreen = false;
  const isMinimized = false;
  const bounds: Rectangle = { x: 0, y: 0, width: options.width, height: options.height };
  let finishClosing = () => {};
  const whenClosed = new Promise<void>((resolve) => (finishClosing = resolve));

  // The caller names the first address in this turn: the browser then starts with it.
  const opening = new Promise<void>((resolve) => setImmediate(resolve)).then(async () => {
    opened = await host.open({
      address: firstAddress === null ? null : context.toServed(firstAddress),
      width: options.width,
      height: options.height,
      backgroundColor: options.backgroundColor,
      show: isShown,
      prepare: live.follow,
      crashed: live.processGone,
      closed,
    });
    return opened;
  });
  opening.catch(context.failed);

  function closed() {
    if (destroyed) return;
    destroyed = true;
    live.destroy();
    emit('closed');
    finishClosing();
    context.closed();
  }

  function hear(event: ShellEvent) {
    if (event.kind === 'close-wanted') return void requestClose();
    if (event.fullscreen !== isFullscreen) {
      isFullscreen = wantsFullscreen = event.fullscreen;
      emit(isFullscreen ? 'enter-full-screen' : 'leave-full-screen');
    }
  }

  function requestClose(): Promise<void> | null {
    if (!destroyed) {
      if (isHeldBack((event) => emit('close', event))) return null;
      opening.then((page) => host.close(page)).catch(closed);
    }
    return whenClosed;
  }

  /** The browser takes a state and bounds only one after the other, and full screen only from "normal". */
  async function setState(...states: readonly WindowState[]) {
    const { session, windowId } = await opening;
    for (const windowState of states)
      await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState } });
  }
  const unlessGone = (work: Promise<unknown>) => void work.catch(() => {});

  const window: AppWindow = {
    ...events,
    page: live.page,
    async loadURL(address) {
      if (!opened && firstAddress === null) {
        firstAddress = address;
        const { isLoading } = await opening;
        if (isLoading) return;
      }
      await opening;
      await live.load(address);
    },
    close: () => void requestClose(),
    isDestroyed: () => destroyed,
    isMinimized: () => isMinimized,
    isVisible: () => isShown && !destroyed && !isMinimized,
    restore: () => unlessGone(setState('normal')),
    show: () => unlessGone(opening.then(({ session }) => session.send('Page.bringToFront'))),
    focus: () => unlessGone(opening.then(({ session }) => session.send('Page.bringToFront'))),
    isFullScreen: () => wantsFullscreen,
    setFullScreen(fullscreen) {
      wantsFullscreen = fullscreen;
      unlessGone(setState(...(fullscreen ? (['normal', 'fullscreen'] as const) : (['normal'] as const))));
    },
    getBounds: () => bounds,
  };
  void bounds;
  return { window, live, requestClose };
}
