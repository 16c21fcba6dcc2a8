/*
 * Feeds the event rate even, jittered and bunched frame times, reading it after each note as a
 * render loop would.
 */
import { expect, test } from 'vitest';
import { createEventRate } from './eventRate';

test.each<[string, (frame: number) => number, number]>([
  ['come evenly', (frame) => (frame * 1000) / 60, 60],
  ['come unevenly', (frame) => (frame * 1000) / 60 + (frame % 2) * 12, 60],
  ['come three at a time, and then long none', (frame) => Math.floor(frame / 3) * 1000 + (frame % 3) * 8, 3],
])('frames that %s are as many a second as really came', (_, readTime, expected) => {
  const rate = createEventRate();
  for (let frame = 0; readTime(frame) <= 5000; frame++) {
    rate.note(readTime(frame));
    const read = rate.read(readTime(frame));
    // The first event is at 0, so the two-second window isn't filled before 2000.
    if (readTime(frame) < 2000) expect(read).toBeNull();
    else expect(Math.abs(read! - expected)).toBeLessThanOrEqual(1);
  }
  // By 8000 the last noted frame has left the window.
  expect(rate.read(8000)).toBe(0);
});
