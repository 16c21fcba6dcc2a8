/*
 * Drives the limiter by hand, with a settable clock and a single slot for the pending timer, so
 * each send can be counted exactly.
 */
import { expect, test, vi } from 'vitest';
import { createNewsLimiter } from '#shared';

test('news come at once, then at most once in a period, the last ones always', () => {
  const clock = { ms: 0 };
  const send = vi.fn();
  let timer: { callback(): void; delayMs: number } | null = null;
  const news = createNewsLimiter({
    periodMs: 16,
    send,
    now: () => clock.ms,
    setTimer: (callback, delayMs) => (timer = { callback, delayMs }),
    clearTimer: () => {
      timer = null;
    },
  });
  // The first note sends at once; the other four share one timer.
  for (let count = 0; count < 5; count++) news.note();
  expect(send).toHaveBeenCalledTimes(1);
  expect(timer!.delayMs).toBe(16);
  clock.ms = 16;
  timer!.callback();
  expect(send).toHaveBeenCalledTimes(2);
  expect(timer).toBeNull();
  news.note();
  // Takes over the waiting note and cancels its timer, so both make one send.
  news.sendNow();
  expect(send).toHaveBeenCalledTimes(3);
  expect(timer).toBeNull();
});
