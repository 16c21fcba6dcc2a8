/** Long enough to hold a slow machine's pauses together with what came between them. */
const WINDOW_MS = 2000;

/** Counts how often a second something has happened of late. All times are of one clock that never goes back. */
export interface EventRate {
  note(atMs: number): void;
  /** Null until it has gone on for long enough to be counted. */
  read(nowMs: number): number | null;
}

export function createEventRate(): EventRate {
  let firstAtMs: number | null = null;
  const recentMs: number[] = [];

  function forgetBefore(startMs: number) {
    while (recentMs.length > 0 && recentMs[0]! <= startMs) recentMs.shift();
  }

  return {
    note(atMs) {
      firstAtMs ??= atMs;
      recentMs.push(atMs);
      forgetBefore(atMs - WINDOW_MS);
    },
    read(nowMs) {
      if (firstAtMs === null || nowMs - firstAtMs < WINDOW_MS) return null;
      forgetBefore(nowMs - WINDOW_MS);
      return (recentMs.length * 1000) / WINDOW_MS;
    },
  };
}
