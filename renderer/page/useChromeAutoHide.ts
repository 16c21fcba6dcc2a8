/*
 * Runs a timer that each sign of activity starts anew; when it runs out, the hook returns true
 * until the next sign.
 */
import { useEffect } from 'react';
import { useDistinctState } from './useDistinctState';

export const CHROME_IDLE_MS = 2500;
const CHROME_ACTIVITY_EVENTS = ['pointermove', 'pointerdown', 'keydown', 'wheel'] as const;

/** Whether nobody has touched the window for a while; never so while disabled. */
export function useChromeAutoHide({ enabled = true }: { enabled?: boolean } = {}): boolean {
  // Pointer moves set false over and over; the distinct state drops the repeats before they reach
  // React.
  const [isIdle, setIdle] = useDistinctState(false);
  useEffect(() => {
    if (!enabled) return;
    let timer: ReturnType<typeof setTimeout>;
    const wait = () => {
      clearTimeout(timer);
      timer = setTimeout(() => setIdle(true), CHROME_IDLE_MS);
    };
    const wake = () => {
      setIdle(false);
      wait();
    };
    wait();
    for (const type of CHROME_ACTIVITY_EVENTS) window.addEventListener(type, wake, { passive: true });
    return () => {
      clearTimeout(timer);
      for (const type of CHROME_ACTIVITY_EVENTS) window.removeEventListener(type, wake);
      setIdle(false);
    };
  }, [enabled, setIdle]);
  // Hides a stale true in the very render that disables the hook, before the cleanup resets it.
  return enabled && isIdle;
}
