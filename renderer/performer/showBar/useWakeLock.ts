import { useEffect } from 'react';

/** Keeps the window's screen awake while it is wanted. A page that was hidden has lost its lock, and takes another. */
export function useWakeLock(isWanted: boolean): void {
  useEffect(() => {
    if (!isWanted) return;
    let lock: Promise<WakeLockSentinel | null> | null = null;
    const release = () => void lock?.then((held) => held?.release());
    function acquire() {
      release();
      lock = document.hidden ? null : navigator.wakeLock.request('screen').catch(() => null);
    }
    acquire();
    document.addEventListener('visibilitychange', acquire);
    return () => {
      document.removeEventListener('visibilitychange', acquire);
      release();
    };
  }, [isWanted]);
}
