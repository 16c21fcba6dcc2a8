/** How often each reason was given. */
export type ReasonCounter = Map<string, number>;

export function incrementReasonCounter(
  counter: ReasonCounter,
  reason: unknown,
  { fallback = 'unknown' }: { readonly fallback?: string } = {},
): void {
  const key = (typeof reason === 'string' && reason.trim()) || fallback;
  counter.set(key, (counter.get(key) ?? 0) + 1);
}

/** The reasons as a status shows them: the most frequent first, equals by their text. */
export function buildReasonCounterSnapshot(counter: ReadonlyMap<string, number>): Record<string, number> {
  return Object.fromEntries(
    [...counter]
      .filter(([, count]) => Number.isFinite(count) && count > 0)
      .sort(([a, countA], [b, countB]) => countB - countA || a.localeCompare(b)),
  );
}
