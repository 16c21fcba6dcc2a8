import { useRef } from 'react';

/**
 * A new record made of the old one's parts wherever they say the same, so that components hear only of what has changed.
 * For plain data that comes anew, and whole, with every message.
 */
export function shareUnchanged<Value>(previous: unknown, next: Value): Value {
  if (typeof next !== 'object' || next === null || typeof previous !== 'object' || previous === null) {
    return next;
  }
  const before = previous as Record<string, unknown>;
  const entries = Object.entries(next).map(
    ([key, value]) => [key, shareUnchanged(before[key], value)] as const,
  );
  const isSame =
    Array.isArray(previous) === Array.isArray(next) &&
    entries.length === Object.keys(before).length &&
    entries.every(([key, value]) => Object.is(value, before[key]));
  if (isSame) return previous as Value;
  return (Array.isArray(next) ? entries.map(([, value]) => value) : Object.fromEntries(entries)) as Value;
}

/** A derived record that stays the same one while it says the same. */
export function useUnchanged<Value>(value: Value): Value {
  const last = useRef(value);
  last.current = shareUnchanged(last.current, value);
  return last.current;
}
