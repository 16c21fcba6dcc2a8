/*
 * Builds the main window's tree by nesting the providers around the view. The controls store is
 * created here and goes both into the context and, as a prop, to the automation bridge, so the two
 * work on the same state.
 */
import { useEffect, useState } from 'react';
import { readDesktopDemoAudioFile } from '../audio/demoAudioFile';
import { AudioRuntimeProvider } from '../audio/runtime/AudioRuntimeProvider';
import { ParameterAutomationBridge } from '../automation/ParameterAutomationBridge';
import { ControlsStoreProvider } from '../state/controlsContext';
import { createControlsStore } from '../state/controlsStore';
import { AppModeProvider } from './appMode/appModeContext';
import { MainView } from './MainView';

/** What the main window's page consists of: its sound, its state, and the view that shows them. */
export function AppRoot() {
  const [controlsStore] = useState(() => createControlsStore());
  // `dispose` is handed over, not called: React runs it as the cleanup, without a receiver, so it
  // must not depend on `this`.
  useEffect(() => controlsStore.dispose, [controlsStore]);
  return (
    <AppModeProvider>
      <AudioRuntimeProvider
        demoAudioFileLoader={readDesktopDemoAudioFile}
        nativeAudioCapture={globalThis.desktopApi?.audioCapture}
        platform="desktop"
      >
        <ControlsStoreProvider store={controlsStore}>
          <ParameterAutomationBridge controlsStore={controlsStore} />
          <MainView />
        </ControlsStoreProvider>
      </AudioRuntimeProvider>
    </AppModeProvider>
  );
}
