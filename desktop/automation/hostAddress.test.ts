/*
 * Runs followHostAddress on fake timers with scripted answers, one for each lookup, and checks
 * what its two callbacks hear.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { followHostAddress } from './hostAddress';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function follow(host: string, answers: readonly (string | null)[] = []) {
  const heard: string[] = [];
  const left = [...answers];
  const stop = followHostAddress({
    host,
    async findAddress(name) {
      // A null and a used-up list both make the lookup fail.
      const address = left.shift();
      if (!address) throw new Error(`unknown ${name}`);
      return address;
    },
    onAddress: (address) => heard.push(address),
    onUnknown: (error) => heard.push((error as Error).message),
  });
  return { heard, stop };
}

test('a machine is found when it comes late, followed when it moves, and kept while nobody knows it', async () => {
  const { heard, stop } = follow('desk', [null, '10.0.0.1', '10.0.0.1', null, '10.0.0.2', null, '10.0.0.3']);
  // Lookups fall at 0, 5, 10, 15, 20 and 25 seconds, so six of the seven answers are used. The
  // repeated address and the two failures after the first address stay silent; the seventh answer
  // would be due at 30 seconds, after the stop.
  await vi.advanceTimersByTimeAsync(29_000);
  expect(heard).toEqual(['unknown desk', '10.0.0.1', '10.0.0.2']);
  stop();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(heard).toHaveLength(3);
});

test('an address needs nobody to ask, and is there at once', () => {
  expect([...follow('localhost').heard, ...follow('10.0.0.9').heard]).toEqual(['127.0.0.1', '10.0.0.9']);
  expect(vi.getTimerCount()).toBe(0);
});
