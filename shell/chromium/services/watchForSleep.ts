import { uptime } from 'node:os';

const TICK_MS = 5000;
/** Far more than a busy or a frozen process ever misses. */
const SHORTEST_SLEEP_MS = 30_000;

/**
 * Calls after the computer has slept, on every system alike: its own clock goes on in its sleep, and timers don't. Unlike
 * the time of day, nobody can set that clock.
 */
export function watchForSleep(onSlept: () => void, readClockMs = () => uptime() * 1000): void {
  let lastMs = readClockMs();
  setInterval(() => {
    const nowMs = readClockMs();
    const hasSlept = nowMs - lastMs > TICK_MS + SHORTEST_SLEEP_MS;
    lastMs = nowMs;
    if (hasSlept) onSlept();
  }, TICK_MS).unref();
}
