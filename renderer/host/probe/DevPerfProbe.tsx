import { useEffect } from 'react';
import { useAudioRuntime } from '../../audio/runtime/audioRuntimeContexts';
import { useAppMode } from '../appMode/appModeContext';
import { installRendererDevPerfProbe } from './installRendererDevPerfProbe';

/** Keeps the page's end of the developer's probe bound to what the page does now. */
export function DevPerfProbe() {
  const { appMode, switchMode } = useAppMode();
  const audio = useAudioRuntime();
  useEffect(
    () =>
      installRendererDevPerfProbe({
        appMode,
        switchMode,
        audio: audio ?? {},
        enabled: globalThis.desktopApi?.devPerfProbeEnabled === true,
      }),
    [appMode, switchMode, audio],
  );
  return null;
}
