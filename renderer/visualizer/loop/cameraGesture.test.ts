import { expect, test } from 'vitest';
import { createCameraGesture } from './cameraGesture';

test('a camera gesture is drawn 30 times a second, and once more when it ends', () => {
  const gesture = createCameraGesture();
  expect(gesture.isDue(0)).toBe(false);
  let drawn = 0;
  let nowMs = 0;
  for (; nowMs < 1000; nowMs += 5) {
    gesture.follow({ version: nowMs + 1, phase: 'change' });
    if (!gesture.isDue(nowMs)) continue;
    gesture.drawn(nowMs);
    drawn += 1;
  }
  expect(drawn).toBeGreaterThan(20);
  expect(drawn).toBeLessThanOrEqual(30);
  const end = { version: nowMs + 1, phase: 'end' } as const;
  gesture.follow(end);
  expect(gesture.isDue(nowMs)).toBe(true);
  gesture.drawn(nowMs);
  gesture.follow(end);
  expect(gesture.isDue(nowMs + 1000)).toBe(false);
});
