import type { RendererFramePerformance } from '#shared';

const SLOTS = 1200;
const WINDOW_MS = 10_000;
const BUDGET_MS = 1000 / 60;
const MAX_LONG_FRAMES = 60;

/** How long the last ten seconds' frames took, or the last 1200 of them. */
interface FrameTimeSampler {
  /** Forgets the last frame, so that the next one doesn't count what lies between them. */
  reset(): void;
  frame(timestampMs: number): void;
  longFrame(entry: { readonly startTime: number; readonly duration: number }): void;
  read(nowMs: number): Omit<RendererFramePerformance, 'capturedAtUnixMs'>;
}

/** Runs with every frame for the page's whole life, so a frame allocates nothing; all sorting waits for a reader. */
export function createFrameTimeSampler(): FrameTimeSampler {
  const timestamps = new Float64Array(SLOTS);
  const intervals = new Float64Array(SLOTS);
  // A number with a fraction would be a new object each time, but not in here.
  const last = new Float64Array([Number.NaN]);
  let next = 0;
  let longFrames: { at: number; duration: number }[] = [];

  return {
    reset() {
      last[0] = Number.NaN;
    },
    frame(timestamp) {
      if (!Number.isNaN(last[0])) {
        timestamps[next] = timestamp;
        intervals[next] = timestamp - last[0]!;
        next = (next + 1) % SLOTS;
      }
      last[0] = timestamp;
    },
    longFrame({ startTime, duration }) {
      longFrames = [...longFrames, { at: startTime, duration }].slice(-MAX_LONG_FRAMES);
    },
    read(now) {
      const isRecent = (at: number) => now - at <= WINDOW_MS;
      const sorted = intervals
        .filter((interval, slot) => timestamps[slot]! > 0 && isRecent(timestamps[slot]!) && interval >= 0)
        .sort();
      const percentile = (part: number) => sorted[Math.ceil(sorted.length * part) - 1] ?? null;
      const recentLong = longFrames.filter(({ at }) => isRecent(at));
      return {
        sampleCount: sorted.length,
        p50Ms: percentile(0.5),
        p95Ms: percentile(0.95),
        p99Ms: percentile(0.99),
        budgetMs: BUDGET_MS,
        overBudgetCount: sorted.filter((interval) => interval > BUDGET_MS + 1).length,
        longFrameCount: recentLong.length,
        maxLongFrameMs: Math.max(0, ...recentLong.map(({ duration }) => duration)),
      };
    },
  };
}
