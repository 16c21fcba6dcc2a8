const SMOOTHING = 0.2;

/** How often something happens, smoothed; null until it has happened twice. */
export function createSmoothedRate() {
  let lastAtMs: number | null = null;
  let perSecond: number | null = null;
  return {
    note(nowMs: number) {
      if (lastAtMs !== null && nowMs > lastAtMs) {
        const rate = 1000 / (nowMs - lastAtMs);
        perSecond = perSecond === null ? rate : perSecond + SMOOTHING * (rate - perSecond);
      }
      lastAtMs = nowMs;
    },
    read: () => perSecond,
    reset() {
      lastAtMs = null;
      perSecond = null;
    },
  };
}
