/*
 * Turns a rise of the count into a flag that drops 700 ms after the latest rise; the first count
 * is only the baseline.
 */
import { useEffect, useRef, useState } from 'react';

const CONTROL_IO_ACTIVITY_PULSE_MS = 700;

/** True for a moment after a count has grown. */
export function useRecentlyActive(count: number): boolean {
  const [isActive, setIsActive] = useState(false);
  const lastCount = useRef(count);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => {
    const hasGrown = count > lastCount.current;
    lastCount.current = count;
    if (!hasGrown) return;
    setIsActive(true);
    // Each further rise restarts the wait, so steady growth keeps the flag up.
    clearTimeout(timer.current);
    timer.current = setTimeout(() => setIsActive(false), CONTROL_IO_ACTIVITY_PULSE_MS);
  }, [count]);
  useEffect(() => () => clearTimeout(timer.current), []);
  return isActive;
}
