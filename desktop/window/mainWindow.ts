import { type DesktopFullscreenState, WINDOW } from '#shared';
import type { AppWindow, Shell, WindowOptions } from '#shell';
import type { QuitSequence } from '../life/quitSequence';
import { pushTo } from '../rules/serveContract';
import type { ShowEndGuard } from './showEndGuard';

/** The operator's one window. It can be closed and, where the application outlives its windows, made again. */
export interface MainWindow {
  /** Makes the window, unless there is one or the application is on its way out. */
  createWindow(): void;
  /** The live window, or null. */
  get(): AppWindow | null;
}

export interface MainWindowOptions {
  readonly shell: Pick<Shell, 'createWindow'>;
  readonly entryUrl: string;
  readonly windowOptions: Pick<WindowOptions, 'bridge' | 'icon' | 'show'>;
  readonly showEndGuard: ShowEndGuard;
  readonly quitSequence: Pick<QuitSequence, 'isQuitting' | 'isThrough'>;
  /** A window without its page is no use to anybody; what to do about it is the application's choice. */
  onLoadFailed(error: unknown): void;
}

export function createMainWindow({
  shell,
  entryUrl,
  windowOptions,
  showEndGuard,
  quitSequence,
  onLoadFailed,
}: MainWindowOptions): MainWindow {
  let mainWindow: AppWindow | null = null;

  async function closeWithConsent(window: AppWindow) {
    // Consent is remembered, so the second request to close passes.
    if ((await showEndGuard.confirmEnd('close')) && !window.isDestroyed()) window.close();
  }

  async function reloadWithConsent(window: AppWindow) {
    if ((await showEndGuard.confirmEnd('reload')) && !window.isDestroyed()) window.page.reload();
  }

  return {
    get: () => (mainWindow?.isDestroyed() ? null : mainWindow),
    createWindow() {
      if (mainWindow || quitSequence.isQuitting()) return;
      const window = shell.createWindow({
        width: 1280,
        height: 800,
        backgroundColor: '#0a0b0f',
        ...windowOptions,
      });
      mainWindow = window;
      window.loadURL(entryUrl).catch((error) => {
        if (!window.isDestroyed()) onLoadFailed(error);
      });

      const publishFullscreenState = () => publishMainWindowFullscreenState(window);
      window.on('enter-full-screen', publishFullscreenState);
      window.on('leave-full-screen', publishFullscreenState);
      window.on('close', (event) => {
        if (quitSequence.isThrough() || !showEndGuard.needsConfirmation()) return;
        event.preventDefault();
        closeWithConsent(window);
      });
      // Another page knows nothing of the show, and begins without one.
      window.page.on('will-navigate', (event, address) => {
        if (!showEndGuard.needsConfirmation() || address.split('#')[0] !== entryUrl) return;
        event.preventDefault();
        reloadWithConsent(window);
      });
      // The show itself runs elsewhere, and lives on.
      window.page.on('process-gone', () => {
        if (showEndGuard.needsConfirmation())
          window.page.setCrashNote('The show goes on. Reloading this window ends it.');
      });
      window.on('closed', () => {
        mainWindow = null;
        showEndGuard.reset();
      });
    },
  };
}

export function getWindowFullscreenState(window: AppWindow | null): DesktopFullscreenState {
  return { fullscreen: window?.isFullScreen() === true };
}

function publishMainWindowFullscreenState(window: AppWindow) {
  if (!window.isDestroyed())
    pushTo(window.page, WINDOW, 'subscribeFullscreenState', getWindowFullscreenState(window));
}
