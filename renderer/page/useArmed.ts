import { useEffect, useState } from 'react';

/**
 * What a first press has armed, so that a second one may destroy it; null for nothing. It disarms by itself, counted
 * from the last arming.
 */
export function useArmed<Subject extends string | true>(disarmMs: number) {
  const [armed, setArmed] = useState<Subject | null>(null);
  useEffect(() => {
    if (armed === null) return;
    const timer = setTimeout(() => setArmed(null), disarmMs);
    return () => clearTimeout(timer);
  }, [armed, disarmMs]);
  return [armed, setArmed] as const;
}
