/** Milliseconds for diagnostics: the page's high-resolution clock. */
export const readTimingClock = () => performance.now();

/** A duration as the platform tells it, streams without an end and broken values included: those count as 0. */
export function normalizeDuration(value: unknown): number {
  const seconds = Number(value);
  return Number.isFinite(seconds) ? Math.max(0, seconds) : 0;
}
