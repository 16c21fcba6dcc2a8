import { useEffect, useState } from 'react';
import { ControlsStoreProvider } from './controlsContext';
import { createControlsStore } from './controlsStore';
import { MainView } from './MainView';

/** What the main window's page consists of: its state, its sound, and the view that shows them. */
export function AppRoot() {
  const [controlsStore] = useState(() => createControlsStore());
  useEffect(() => controlsStore.dispose, [controlsStore]);
  return (
    <ControlsStoreProvider store={controlsStore}>
      <MainView />
    </ControlsStoreProvider>
  );
}
