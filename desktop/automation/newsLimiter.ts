import type { Timers } from './commandPacer';

/** Passes news on at once, but never more often than once in a period; the last news always arrive. */
export function createNewsLimiter({
  periodMs,
  send,
  now = () => performance.now(),
  setTimer = setTimeout,
  clearTimer = (timer) => clearTimeout(timer as NodeJS.Timeout),
}: Partial<Timers> & { periodMs: number; send(): void; now?(): number }) {
  let timer: unknown = null;
  let sentAtMs = Number.NEGATIVE_INFINITY;

  function sendNow() {
    if (timer !== null) clearTimer(timer);
    timer = null;
    sentAtMs = now();
    send();
  }

  return {
    sendNow,
    note(): void {
      if (timer !== null) return;
      const waitMs = sentAtMs + periodMs - now();
      if (waitMs <= 0) sendNow();
      else timer = setTimer(sendNow, waitMs);
    },
  };
}
