import { expect, test } from 'vitest';
import { createFramePacing } from './framePacing';

test.each([
  [30, 60, 30],
  [24, 60, 24],
  [60, 60, 60],
  [null, 60, 60],
  [0, 60, 60],
  [60, 24, 24],
])('paced to %s on a display of %d Hz, %d frames a second are drawn', (fps, displayHz, drawn) => {
  const pacing = createFramePacing();
  let count = 0;
  for (let tick = 0; tick < displayHz * 10; tick++) {
    const jitterMs = (tick % 3) * 0.2;
    pacing.advance(1 / displayHz, fps);
    if (pacing.isDue((tick * 1000) / displayHz + jitterMs)) count += 1;
  }
  expect(count / 10).toBeCloseTo(drawn, 0);
});
