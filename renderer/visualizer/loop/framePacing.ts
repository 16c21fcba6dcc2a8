/** Callbacks come a little early as often as late. */
const TOLERANCE_MS = 0.5;

/** Holds a surface to fewer frames than its canvas calls for, and keeps the time that the left out ones stood for. */
export function createFramePacing() {
  let periodMs: number | null = null;
  let dueAtMs = Number.NEGATIVE_INFINITY;
  let savedSeconds = 0;

  return {
    /** Takes in one callback; without a rate every one is due. */
    advance(deltaTime: number, framesPerSecond: number | null | undefined) {
      periodMs = Number.isFinite(framesPerSecond) && framesPerSecond! > 0 ? 1000 / framesPerSecond! : null;
      if (periodMs === null) savedSeconds = 0;
      else if (Number.isFinite(deltaTime) && deltaTime > 0) savedSeconds += deltaTime;
    },
    /** Whether this callback is the one in which a frame is due; if so, the next one is scheduled. */
    isDue(nowMs: number): boolean {
      if (periodMs === null) return true;
      if (nowMs + TOLERANCE_MS < dueAtMs) return false;
      const keepsRhythm = Number.isFinite(dueAtMs) && nowMs - dueAtMs < periodMs;
      dueAtMs = (keepsRhythm ? dueAtMs : nowMs) + periodMs;
      return true;
    },
    /** The time by which the frame now begun moves the picture on. */
    takeDeltaTime(deltaTime: number): number {
      const seconds = periodMs === null ? deltaTime : savedSeconds;
      savedSeconds = 0;
      return seconds;
    },
  };
}
