import { useMemo, useState } from 'react';
import { getAudioSession } from '../../audio/getAudioSession';

/** How loud the application plays its own files; what it listens to is never played back. */
export interface AppPlaybackVolume {
  readonly volume: number;
  readonly muted: boolean;
  setVolume(volume: number): void;
  nudgeVolume(delta: number): void;
  toggleMuted(): void;
}

export function useAppPlaybackVolume(): AppPlaybackVolume {
  const session = getAudioSession();
  const [state, setState] = useState(() => {
    const { volume, muted } = session.getStatus();
    return { volume, muted };
  });
  const actions = useMemo(() => {
    const setVolume = (wanted: number) => {
      const clamped = Math.min(1, Math.max(0, wanted));
      if (clamped > 0 && session.getStatus().muted) session.setMuted(false);
      const volume = session.setVolume(clamped);
      setState({ volume, muted: session.getStatus().muted });
    };
    return {
      setVolume,
      nudgeVolume: (delta: number) => setVolume(session.getStatus().volume + delta),
      toggleMuted() {
        const muted = session.setMuted(!session.getStatus().muted);
        setState((previous) => ({ ...previous, muted }));
      },
    };
  }, [session]);
  return { ...state, ...actions };
}
