import { useEffect } from 'react';
import type { ControlKey, ControlValue, ControlValues } from '#engine';
import { markControlsReady, resetTestReadiness } from '../page/testReadiness';
import type { ControlsStore } from './controlsStore';

declare global {
  /** Reads and sets controls from tests and from the console; only in development builds. */
  var __tesselControls:
    | {
        getState(): ControlValues;
        setControl(key: ControlKey, value: ControlValue): ControlValues;
      }
    | undefined;
}

export function ControlsDebugHook({ store }: { store: ControlsStore }): null {
  useEffect(() => {
    if (!DEV_BUILD) return;
    const getState = () => ({ ...store.controlsRef.current });
    globalThis.__tesselControls = {
      getState,
      setControl(key, value) {
        store.updateControl(key, value, { persistMode: 'immediate' });
        return getState();
      },
    };
    markControlsReady();
    return () => {
      delete globalThis.__tesselControls;
      resetTestReadiness();
    };
  }, [store]);
  return null;
}
