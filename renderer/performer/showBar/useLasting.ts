import { useEffect, useRef, useState } from 'react';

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

/** The value as it last was without trouble, until the trouble has lasted. */
export function useCalm<Value>(value: Value, isTrouble: boolean): Value {
  const isLasting = useLasting(isTrouble ? 'trouble' : null);
  const calm = useRef(value);
  if (!isTrouble || isLasting) calm.current = value;
  return calm.current;
}
