import { useEffect, useState } from 'react';

const LASTING_MS = 1000;

/** Whether this has been so for a while. A moment's trouble, which passes by itself, needs nobody's attention. */
export function useLasting(key: string | null | undefined): boolean {
  const [lastingKey, setLastingKey] = useState<string | null>(null);
  useEffect(() => {
    setLastingKey(null);
    if (!key) return;
    const timer = setTimeout(() => setLastingKey(key), LASTING_MS);
    return () => clearTimeout(timer);
  }, [key]);
  return Boolean(key) && lastingKey === key;
}
