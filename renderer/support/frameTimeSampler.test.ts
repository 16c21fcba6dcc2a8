import { expect, test } from 'vitest';
import { createFrameTimeSampler } from './frameTimeSampler';

test('tells how long recent frames took', () => {
  const sampler = createFrameTimeSampler();
  let now = 1000;
  const run = (...intervals: number[]) => {
    for (const interval of intervals) sampler.frame((now += interval));
  };
  expect(sampler.read(now)).toMatchObject({
    sampleCount: 0,
    p50Ms: null,
    overBudgetCount: 0,
    maxLongFrameMs: 0,
  });

  run(0, 20, ...Array(9).fill(16));
  sampler.longFrame({ startTime: now, duration: 80 });
  const figures = { sampleCount: 10, p50Ms: 16, p95Ms: 20, p99Ms: 20, overBudgetCount: 1 };
  expect(sampler.read(now)).toMatchObject({ ...figures, longFrameCount: 1, maxLongFrameMs: 80 });

  // Nobody sees a hidden page, so the time until it is back isn't a frame.
  sampler.reset();
  run(5000, 16);
  expect(sampler.read(now)).toMatchObject({ sampleCount: 11, p99Ms: 20 });
  expect(sampler.read(now + 10_001)).toMatchObject({ sampleCount: 0, longFrameCount: 0 });
  run(...Array(1300).fill(1));
  expect(sampler.read(now)).toMatchObject({ sampleCount: 1200, p99Ms: 1 });
});
