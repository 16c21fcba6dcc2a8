import type { AppWindow, Dialogs, PlatformName } from '#shell';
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
    const answer = await dialogs.showMessageBox(getMainWindow(), {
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
