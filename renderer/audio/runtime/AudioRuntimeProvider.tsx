import { type ReactNode, useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { getAudioSession } from '../getAudioSession';
import { type AudioRuntimeOptions, createAudioRuntime } from './audioRuntime';
import { AudioRuntimeContext, LiveInputRuntimeContext } from './audioRuntimeContexts';

/** Gives the components below it the page's sound. It is mounted once, and resets the session when it goes. */
export function AudioRuntimeProvider({
  children,
  session = getAudioSession(),
  ...options
}: Partial<AudioRuntimeOptions> & { readonly children: ReactNode }) {
  const [runtime] = useState(() => createAudioRuntime({ session, ...options }));
  useEffect(() => runtime.start(), [runtime]);
  const state = useSyncExternalStore(runtime.subscribe, runtime.readState);
  const audioRuntime = useMemo(() => runtime.describe(state), [runtime, state]);
  const { liveInputUiState, liveInputErrorCode, liveInputRuntimeStatus } = state;
  // The picture must not be rendered anew for every change of the queue or the position.
  const liveInputRuntime = useMemo(
    () => runtime.describeForPicture({ liveInputUiState, liveInputErrorCode, liveInputRuntimeStatus }),
    [runtime, liveInputUiState, liveInputErrorCode, liveInputRuntimeStatus],
  );
  return (
    <AudioRuntimeContext value={audioRuntime}>
      <LiveInputRuntimeContext value={liveInputRuntime}>{children}</LiveInputRuntimeContext>
    </AudioRuntimeContext>
  );
}
