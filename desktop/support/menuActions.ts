/*
 * Turns menu items into actions: some push a message to the main window's page, one copies the
 * diagnostics and one records performance. Those for the page go through askPage, which focuses
 * the window first and sends nothing if that reports false. The recording catches its own errors
 * and tells them in a box and as a support event.
 */
import { readErrorMessage } from '#engine';
import { CHANGELOG, LEGAL, SUPPORT, type SupportReportKind } from '#shared';
import type { AppWindow, Page, Shell } from '#shell';
import { pushTo } from '../rules/serveContract';
import type { DesktopMenuActions } from '../window/desktopMenuTemplate';
import { focusPrimaryWindow } from '../window/focusPrimaryWindow';
import { createPerformanceCapture, PERFORMANCE_SAVE_DIALOG } from './performanceCapture';
import type { DesktopSupportRuntime } from './supportRuntime';

export interface DesktopMenuActionOptions {
  readonly shell: Pick<Shell, 'contentTracing' | 'dialogs' | 'showItemInFolder'>;
  readonly support: DesktopSupportRuntime;
  getMainWindow(): AppWindow | null;
}

/** What the items of the menu do that are the application's own. */
export function createDesktopMenuActions({
  shell,
  support,
  getMainWindow,
}: DesktopMenuActionOptions): DesktopMenuActions {
  /** The main window's page shows what is asked for, in front of everything else. */
  function askPage(ask: (page: Page) => void) {
    const window = getMainWindow();
    // The assertion relies on focusPrimaryWindow giving a falsy answer for null.
    if (focusPrimaryWindow(window)) ask(window!.page);
  }
  const openReport = (kind: SupportReportKind) => () =>
    askPage((page) => pushTo(page, SUPPORT, 'subscribeOpenReport', { kind }));

  // Created once for all clicks, because the guard against a second recording lives in the
  // returned function.
  const capturePerformance = createPerformanceCapture({
    tracing: shell.contentTracing,
    selectPath: () => shell.dialogs.showSaveDialog(getMainWindow(), PERFORMANCE_SAVE_DIALOG),
    getDiagnostics: () => support.getDiagnosticsSummary(),
  });

  return {
    onOpenLegal: () => askPage((page) => pushTo(page, LEGAL, 'subscribeOpenPanel', {})),
    onOpenChangelog: () => askPage((page) => pushTo(page, CHANGELOG, 'subscribeOpenPanel', {})),
    onReportBug: openReport('bug'),
    onSendFeedback: openReport('feedback'),
    onCopyDiagnostics: () => support.copyDiagnostics(),
    async onCapturePerformance() {
      // A cancelled or busy recording ends here without a word; only a thrown error is shown and
      // recorded.
      try {
        const result = await capturePerformance();
        // It is where people wanted it, whether or not a program can show them the folder.
        if (result.status === 'saved') await shell.showItemInFolder(result.path).catch(() => {});
      } catch (error) {
        const message = readErrorMessage(error);
        support.recordEvent('diagnostics.capture_failed', { error: message });
        await shell.dialogs.showErrorBox('Performance capture failed', message);
      }
    },
  };
}
