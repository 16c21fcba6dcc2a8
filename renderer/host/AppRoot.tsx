import { useEffect, useMemo, useState } from 'react';
import { normalizeLiveInputRuntimeStatus } from '#engine';
import { type LiveInputRuntime, LiveInputRuntimeContext } from '../audio/runtime/audioRuntimeContexts';
import { ControlsStoreProvider } from './controlsContext';
import { createControlsStore } from './controlsStore';
import { MainView } from './MainView';

/** What the main window's page consists of: its state, its sound, and the view that shows them. */
export function AppRoot() {
  const [controlsStore] = useState(() => createControlsStore());
  useEffect(() => controlsStore.dispose, [controlsStore]);
  const [liveInputRuntimeStatus, setLiveInputRuntimeStatus] = useState(() =>
    normalizeLiveInputRuntimeStatus(),
  );
  const liveInput = useMemo<LiveInputRuntime>(
    () => ({
      setIsEngineReady() {},
      liveInputUiState: 'idle',
      liveInputErrorCode: 'none',
      liveInputRuntimeStatus,
      setLiveInputRuntimeStatus,
      resetAudioSession: () => Promise.resolve(),
    }),
    [liveInputRuntimeStatus],
  );
  return (
    <LiveInputRuntimeContext value={liveInput}>
      <ControlsStoreProvider store={controlsStore}>
        <MainView />
      </ControlsStoreProvider>
    </LiveInputRuntimeContext>
  );
}
