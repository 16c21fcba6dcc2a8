import type { AppWindow, Dialogs, PlatformName } from '#shell';
import { focusPrimaryWindow } from './focusPrimaryWindow';
import type { ShowEnding } from './showEndGuard';

const END_SHOW = 1;

/** Asks the operator whether the running show may end. */
export function createShowEndConfirmation({
  dialogs,
  platform,
  getMainWindow,
}: {
  dialogs: Pick<Dialogs, 'showMessageBox'>;
  platform: PlatformName;
  getMainWindow(): AppWindow | null;
}): (kind: ShowEnding) => Promise<boolean> {
  return async (kind) => {
    // Only on macOS does the application outlive its main window.
    const quits = kind === 'quit' || platform !== 'darwin';
    const window = getMainWindow();
    // The question stands on the window, which may be minimised or behind another program.
    focusPrimaryWindow(window);
    const answer = await dialogs.showMessageBox(window, {
      type: 'warning',
      message: quits ? 'End the show and quit Tessel?' : 'End the show and close the window?',
      detail: 'Tessel is on air. This stops the live input and every output.',
      buttons: ['Keep show running', quits ? 'End show and quit' : 'End show and close'],
      defaultId: 0,
      cancelId: 0,
    });
    return answer === END_SHOW;
  };
}
