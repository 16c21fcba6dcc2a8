import { afterEach, expect, test, vi } from 'vitest';
import { publishTransportClock, resetTransportClock, subscribeTransportClock } from './transportClock';

afterEach(resetTransportClock);

test('observers hear of each change once, from the current value on', () => {
  const observer = vi.fn();
  const unsubscribe = subscribeTransportClock(observer);
  const playing = { currentTimeSeconds: 3, durationSeconds: 10, canSeek: true };
  publishTransportClock(playing);
  publishTransportClock({ ...playing });
  resetTransportClock();
  resetTransportClock();
  unsubscribe();
  publishTransportClock(playing);
  expect(observer.mock.calls.map(([state]) => state.currentTimeSeconds)).toEqual([0, 3, 0, 0]);
});

test('an observer that fails at once is not kept', () => {
  const observer = vi.fn(() => {
    throw new Error('broken');
  });
  expect(() => subscribeTransportClock(observer)).toThrow('broken');
  publishTransportClock({ currentTimeSeconds: 1, durationSeconds: 2, canSeek: true });
  expect(observer).toHaveBeenCalledOnce();
});
