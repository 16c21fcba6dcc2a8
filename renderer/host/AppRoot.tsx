import { useEffect, useMemo, useState } from 'react';
import { normalizeLiveInputRuntimeStatus } from '#engine';
import { LiveInputRuntimeContext } from '../audio/runtime/audioRuntimeContexts';
import { ControlsStoreProvider } from './controlsContext';
import { createControlsStore } from './controlsStore';
import { MainView } from './MainView';

/** What the main window's page consists of: its state, its sound, and the view that shows them. */
export function AppRoot() {
  const [controlsStore] = useState(() => createControlsStore());
  const [status, setStatus] = useState(() => normalizeLiveInputRuntimeStatus({}));
  const [ready, setReady] = useState(false);
  useEffect(() => controlsStore.dispose, [controlsStore]);
  const live = useMemo(
    () => ({
      setIsEngineReady: setReady,
      liveInputUiState: 'idle' as const,
      liveInputErrorCode: 'none' as const,
      liveInputRuntimeStatus: status,
      setLiveInputRuntimeStatus: setStatus,
      resetAudioSession: async () => {},
    }),
    [status],
  );
  return (
    <LiveInputRuntimeContext value={live}>
      <ControlsStoreProvider store={controlsStore}>
        <MainView />
      </ControlsStoreProvider>
    </LiveInputRuntimeContext>
  );
}
