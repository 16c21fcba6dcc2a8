import { expect, test } from 'vitest';
import type { SharedTextureState } from '../program/sharedTextureHandle';
import { createSinkDeliveryState, type SteadyStateTarget } from '../program/sinkDeliveryState';
import {
  followPaint,
  followRenderedFrame,
  followStall,
  isUnwelcomePaint,
  type SteadyStateStep,
} from './steadyState';

const requested: SteadyStateTarget = { renderCount: 7, frameSequence: 70, state: 'requested' };
const awaiting: SteadyStateTarget = { ...requested, state: 'awaiting_texture' };
const sinkWith = (steadyStateTarget: SteadyStateTarget | null, fields = {}) => ({
  ...createSinkDeliveryState(),
  lastServedRenderCount: 5,
  steadyStateTarget,
  ...fields,
});

const tell = (step: SteadyStateStep | null) => {
  if (step?.type === 'request') return `request ${step.frame.renderCount}`;
  return step?.type === 'suppress' ? step.reason : null;
};

test.each([
  [null, 5, false, null],
  [null, 6, false, 'request 6'],
  [requested, 9, true, 'requested-target-pending'],
  [awaiting, 7, true, 'awaiting-texture-target-pending'],
  [awaiting, 9, false, 'awaiting-texture-followup-paint-pending'],
  [awaiting, 9, true, 'request 9'],
])('owing %o, a render %i (painted since: %s) calls for %s', (target, renderCount, painted, expected) => {
  const sink = sinkWith(target, { paintedSinceAwaitingTexture: painted });
  expect(tell(followRenderedFrame(sink, { renderCount, frameSequence: null }))).toBe(expected);
});

test.each<[SteadyStateTarget | null, number, SharedTextureState, string | undefined]>([
  [null, 6, 'ok', 'served'],
  [null, 5, 'ok', undefined],
  [null, 6, 'missing-handle', undefined],
  [requested, 6, 'ok', undefined],
  [requested, 8, 'ok', 'served'],
  [requested, 7, 'missing-handle', 'served'],
  [requested, 7, 'missing-texture', 'await-texture'],
  [requested, 8, 'missing-texture', undefined],
  [awaiting, 7, 'missing-texture-info', undefined],
  [awaiting, 7, 'ok', 'served'],
])(
  'owing %o, a paint of render %i with texture "%s" means %s',
  (target, renderCount, textureState, expected) => {
    expect(followPaint(sinkWith(target), { renderCount, textureState })?.type).toBe(expected);
  },
);

test.each([
  [null, 5, 'no-newer-rendered-frame'],
  [null, 6, 'request 6'],
  [requested, 9, 'request 7'],
  [awaiting, 7, 'awaiting-texture-no-newer-render'],
  [awaiting, 9, 'request 9'],
])('owing %o, a stall at render %i calls for %s', (target, latestSeenRenderCount, expected) => {
  expect(tell(followStall(sinkWith(target, { latestSeenRenderCount })))).toBe(expected);
});

test('a paint that nobody asked for goes out when it is new and whole', () => {
  const show = { bootstrapped: true, hasCompletedProgram: true, lastProgramCompletedRenderCount: 5 };
  const judge = (
    target: SteadyStateTarget | null,
    renderCount: number,
    textureState: SharedTextureState = 'ok',
  ) => isUnwelcomePaint(sinkWith(target, show), null, { renderCount, textureState });
  expect([judge(null, 6), judge(requested, 7), judge(requested, 5)]).toEqual([false, false, false]);
  expect([judge(requested, 6), judge(null, 6, 'missing-handle')]).toEqual([true, true]);
});
