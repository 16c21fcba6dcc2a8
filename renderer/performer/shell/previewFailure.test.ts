/*
 * Each result feeds the next call, so the test walks one preview through a loss, a recovery and a
 * second loss, then checks one that never got built. Where an action must be ignored, toBe demands
 * the very same state object.
 */
import { expect, test } from 'vitest';
import { INITIAL_PREVIEW_FAILURE, reducePreviewRendererFailure as reduce } from './previewFailure';

const fail = (failureKind: 'runtime-loss' | 'initialization-failure', generation: number) =>
  ({ type: 'failure', failureKind, generation, error: null, info: {} }) as const;

test('a lost preview is built anew once, and one that cannot be built is given up', () => {
  const lost = reduce(INITIAL_PREVIEW_FAILURE, fail('runtime-loss', 0));
  expect(lost).toMatchObject({ generation: 1, phase: 'retrying', report: { recoveryAttempt: 1 } });
  // The repeated loss still names generation 0 while the state has moved on to 1.
  expect(reduce(lost, fail('runtime-loss', 0))).toBe(lost);

  const back = reduce(lost, { type: 'ready', generation: 1 });
  expect(back).toMatchObject({ generation: 1, phase: 'active' });
  const givenUp = reduce(back, fail('runtime-loss', 1));
  expect(givenUp).toMatchObject({
    phase: 'failed',
    report: { recoveryAction: 'disable-webgpu-preview', recoveryAttempt: 1 },
  });
  expect(reduce(givenUp, { type: 'ready', generation: 1 })).toBe(givenUp);

  // No retry was spent before, so the attempt stays 0.
  expect(reduce(INITIAL_PREVIEW_FAILURE, fail('initialization-failure', 0))).toMatchObject({
    phase: 'failed',
    report: { recoveryAttempt: 0 },
  });
});
