import { expect, test } from 'vitest';
import { createRendererFailureReporter } from './rendererFailures';

test('a failure is told once, and few of them in a minute', () => {
  const told: unknown[] = [];
  let now = 0;
  const report = createRendererFailureReporter({ capture: (error) => told.push(error), now: () => now });
  const errors = Array.from({ length: 7 }, (_, index) => new Error(`${index}`));
  const failure = { surface: 'operator' };
  report(errors[0], failure);
  for (const error of errors.slice(0, 6)) report(error, failure);
  expect(told).toEqual(errors.slice(0, 5));
  now = 61_000;
  for (const error of errors) report(error, failure);
  expect(told).toEqual([...errors.slice(0, 5), errors[6]]);
  now = 0;
  report('a clock that went back', failure);
  expect(told).toHaveLength(7);
});
