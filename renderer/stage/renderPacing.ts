/** Animation frames come a little early as often as late. */
const TOLERANCE_MS = 0.5;
const SHORTEST_INTERVAL_MS = 1000 / 240;

/**
 * Ticks at a rate until it is stopped: on animation frames, or on timers where those don't come to a window that nobody
 * sees. Time that was missed is not made up for.
 */
export function startRenderPacing({
  framesPerSecond,
  usesTimers,
  tick,
}: {
  readonly framesPerSecond: number;
  readonly usesTimers: boolean;
  readonly tick: () => void;
}): () => void {
  const intervalMs = Math.max(SHORTEST_INTERVAL_MS, 1000 / framesPerSecond);
  if (usesTimers) {
    let timer = setTimeout(function fire() {
      timer = setTimeout(fire, intervalMs);
      tick();
    }, intervalMs);
    return () => clearTimeout(timer);
  }

  let anchorMs = performance.now();
  let frame = requestAnimationFrame(function follow(nowMs) {
    frame = requestAnimationFrame(follow);
    const elapsedMs = nowMs - anchorMs;
    if (elapsedMs + TOLERANCE_MS < intervalMs) return;
    anchorMs += Math.max(1, Math.floor(elapsedMs / intervalMs)) * intervalMs;
    if (nowMs - anchorMs > intervalMs) anchorMs = nowMs;
    tick();
  });
  return () => cancelAnimationFrame(frame);
}
