import { useCallback, useState } from 'react';
import { invokeWithMissingIpcHandlerRetry } from '../../page/invokeWithMissingIpcHandlerRetry';
import type { AppMode } from '../../performer/status/performSupport';
import { useAppMode } from './appModeContext';

/** Lets people choose what the window is for. A show is for the public, so Perform asks for the terms once more. */
export function useModeSelection() {
  const { switchMode } = useAppMode();
  const [acceptanceRequestKey, setAcceptanceRequestKey] = useState(0);
  const enterPerformer = useCallback(() => switchMode('performer'), [switchMode]);
  const selectMode = useCallback(
    async (mode: AppMode) => {
      if (mode !== 'performer') return switchMode(mode);
      const status = await invokeWithMissingIpcHandlerRetry(() =>
        globalThis.desktopApi?.legal.getAcceptanceStatus(),
      ).catch(() => null);
      if (status?.accepted) enterPerformer();
      else setAcceptanceRequestKey((key) => key + 1);
    },
    [switchMode, enterPerformer],
  );
  return { selectMode, acceptanceRequestKey, enterPerformer };
}
