const OUTPUT_RATE_SMOOTHING_ALPHA = 0.2;

/**
 * Events a second, smoothed, from the times of two events in milliseconds. Null until there were two. It keeps its
 * value while nothing happens.
 */
export function smoothEventRate(
  previousRate: number | null,
  previousAt: number | null,
  nextAt: number | null,
): number | null {
  const gapMs = previousAt === null || nextAt === null ? Number.NaN : nextAt - previousAt;
  if (!(gapMs > 0 && Number.isFinite(gapMs))) return previousRate;
  const rate = 1000 / gapMs;
  return previousRate === null ? rate : previousRate + (rate - previousRate) * OUTPUT_RATE_SMOOTHING_ALPHA;
}
