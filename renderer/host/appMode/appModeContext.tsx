import { createContext, type ReactNode, useContext, useEffect, useMemo, useState } from 'react';
import { STORAGE_NAME } from '#identity';
import { getPageStorage } from '../../page/pageStorage';
import type { AppMode } from '../../performer/status/performSupport';

/** Earlier versions came back in the mode that they were left in. */
const RETIRED_STORAGE_KEY = `${STORAGE_NAME}:appMode`;

interface AppModeState {
  readonly appMode: AppMode;
  switchMode(mode: AppMode): void;
}

const AppModeContext = createContext<AppModeState>({ appMode: 'listener', switchMode() {} });

export const useAppMode = (): AppModeState => useContext(AppModeContext);

/** Holds what the window is for. Every start is in Listen: a show begins because somebody wants it now. */
export function AppModeProvider({ children }: { readonly children: ReactNode }) {
  const [appMode, setAppMode] = useState<AppMode>('listener');
  useEffect(() => {
    try {
      getPageStorage()?.removeItem(RETIRED_STORAGE_KEY);
    } catch {
      // Nobody reads it any more.
    }
  }, []);
  const state = useMemo<AppModeState>(
    () => ({
      appMode,
      switchMode(mode) {
        if (mode === 'listener' || mode === 'performer') setAppMode(mode);
      },
    }),
    [appMode],
  );
  return <AppModeContext value={state}>{children}</AppModeContext>;
}
