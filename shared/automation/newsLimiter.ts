/** One-shot timers, as a test may replace them. */
export interface Timers {
  setTimer(callback: () => void, delayMs: number): unknown;
  clearTimer(timer: unknown): void;
}

/** Passes news on at once, but never more often than once in a period; the last news always arrive. */
interface NewsLimiter {
  note(): void;
  /** For news that somebody waits for. */
  sendNow(): void;
  /** What has not gone out yet never will. */
  dispose(): void;
}

export function createNewsLimiter({
  periodMs,
  send,
  now = () => performance.now(),
  setTimer = setTimeout,
  clearTimer = (timer) => clearTimeout(timer as number),
}: Partial<Timers> & { periodMs: number; send(): void; now?(): number }): NewsLimiter {
  let timer: unknown = null;
  let sentAtMs = Number.NEGATIVE_INFINITY;

  function dispose() {
    if (timer !== null) clearTimer(timer);
    timer = null;
  }

  function sendNow() {
    dispose();
    sentAtMs = now();
    send();
  }

  return {
    sendNow,
    dispose,
    note() {
      if (timer !== null) return;
      const waitMs = sentAtMs + periodMs - now();
      if (waitMs <= 0) sendNow();
      else timer = setTimer(sendNow, waitMs);
    },
  };
}
