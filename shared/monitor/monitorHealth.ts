/**
 * How a place that shows the program fares. "waiting-resources": pictures of an earlier size must come back first.
 * "stale": the last picture is a quarter of a second old.
 */
export type MonitorPhase =
  'hidden' | 'waiting' | 'waiting-resources' | 'presenting' | 'stale' | 'unavailable';

/** What a show loses is back sooner than this: until then people see the last picture, and slow ones never flicker. */
export const LAST_PICTURE_MS = 10_000;

const STALE_MS = 250;
const LOST_MS = 1000;
const FIRST_IMAGE_MS = 5000;

/** Times of one clock that never runs backward; null for what hasn't happened. */
export interface MonitorTimes {
  readonly now: number;
  /** The last picture was shown. */
  readonly completedAt?: number | null;
  readonly firstReceivedAt?: number | null;
  readonly activatedAt?: number | null;
}

/** What a phase has become as time went by without news. */
export function resolveMonitorHealth({
  phase,
  now,
  completedAt = null,
  firstReceivedAt = null,
  activatedAt = null,
}: MonitorTimes & { readonly phase: MonitorPhase }): MonitorPhase {
  if (phase === 'hidden' || phase === 'unavailable' || phase === 'waiting-resources') return phase;
  const reference = completedAt ?? firstReceivedAt;
  if (reference === null)
    return activatedAt !== null && now - activatedAt >= FIRST_IMAGE_MS ? 'unavailable' : 'waiting';
  const ageMs = now - reference;
  if (ageMs >= LOST_MS) return 'unavailable';
  if (ageMs >= STALE_MS) return 'stale';
  return completedAt === null ? 'waiting' : 'presenting';
}
