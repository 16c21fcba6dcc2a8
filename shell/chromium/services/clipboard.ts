import type { Clipboard } from '../../contract';
import type { DevToolsSession } from '../browser/devToolsConnection';

/** Writes through an open page, also while its window is minimised or another program has the focus. */
export function createClipboard(findPage: () => DevToolsSession | undefined): Clipboard {
  return {
    async writeText(text) {
      const session = findPage();
      if (!session) throw new Error('The clipboard can only be reached while a window is open.');
      await session.send('Emulation.setFocusEmulationEnabled', { enabled: true });
      try {
        const { exceptionDetails } = await session.send('Runtime.evaluate', {
          expression: `navigator.clipboard.writeText(${JSON.stringify(text)})`,
          userGesture: true,
          awaitPromise: true,
        });
        if (exceptionDetails) throw new Error('The browser did not write to the clipboard.');
      } finally {
        await session.send('Emulation.setFocusEmulationEnabled', { enabled: false });
      }
    },
  };
}
