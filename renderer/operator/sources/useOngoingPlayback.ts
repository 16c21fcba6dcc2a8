import { useEffect, useState } from 'react';

/** Longer than one song of a queue needs to follow another. */
export const LONGEST_GAP_MS = 1000;

/** Whether songs play, the moment between two of them included: nothing is to unfold in it. */
export function useOngoingPlayback(isPlaying: boolean): boolean {
  const [isRecent, setRecent] = useState(isPlaying);
  useEffect(() => {
    if (isPlaying) {
      setRecent(true);
      return;
    }
    const timer = setTimeout(() => setRecent(false), LONGEST_GAP_MS);
    return () => clearTimeout(timer);
  }, [isPlaying]);
  return isPlaying || isRecent;
}
