/*
 * Runs lists of actions through the lifecycle reducer and checks the state that comes out, without
 * a renderer or a clock: times of loss are passed in as numbers. Renderer reports carry the
 * generation of the canvas they come from, which goes up by one when a disposal completes, so the
 * order of actions in each list matters.
 */
import { expect, test } from 'vitest';
import {
  createRendererLifecycleState,
  type RendererLifecycleAction,
  type RendererLifecycleState,
  reduceRendererLifecycle,
} from './rendererLifecycle';

/**
 * Applies the actions from left to right. Passing an earlier result as `state` lets one history
 * branch into several endings.
 */
const follow = (
  actions: readonly RendererLifecycleAction[],
  state: RendererLifecycleState = createRendererLifecycleState('webgpu'),
) => actions.reduce(reduceRendererLifecycle, state);

const ready = (generation: number) => ({ type: 'renderer-ready', generation }) as const;
const lost = (generation: number, atMs: number) => ({ type: 'renderer-lost', generation, atMs }) as const;
const disposed = { type: 'disposal-completed' } as const;
const retried = { type: 'renderer-retry-requested' } as const;
const request = (backend: 'webgpu' | 'webgl2') => ({ type: 'request-backend', backend }) as const;

test('a lost renderer comes back by itself, unless it was lost again within half a minute', () => {
  const first = follow([ready(0), lost(0, 1000)]);
  expect(first).toMatchObject({ phase: 'disposing', observedBackend: null, lastRendererLossAtMs: 1000 });
  const again = follow([disposed, ready(1)], first);
  expect(again).toMatchObject({ generation: 1, phase: 'ready', observedBackend: 'webgpu' });
  // The first loss was at 1000, so this one comes exactly 30,000 ms later and is forgiven. At
  // 30,999 the gap is 29,999 ms, and the user is asked.
  expect(follow([lost(1, 31_000)], again)).toMatchObject({ phase: 'disposing', rendererRecovery: null });

  const asking = follow([lost(1, 30_999)], again);
  expect(asking).toMatchObject({ phase: 'failed', rendererRecovery: 'awaiting-retry' });
  // The restart leads to generation 2, which is why the reports below name 2 and then 3.
  const retrying = follow([retried, disposed], asking);
  expect(retrying).toMatchObject({ phase: 'starting', rendererRecovery: 'retrying', rendererRetryCount: 1 });
  // One more loss is forgiven while it restarts; the next one asks again.
  const lostTwice = follow([lost(2, 40_000), disposed, lost(3, 41_000)], retrying);
  // The count stays at 1 through both losses, since it follows requested retries and not failures.
  expect(lostTwice).toMatchObject({ rendererRecovery: 'awaiting-retry', rendererRetryCount: 1 });
  expect(follow([ready(2)], retrying)).toMatchObject({ phase: 'ready', rendererRecovery: null });
});

test('another backend needs another canvas, even when it is called off in the meantime', () => {
  const changing = follow([ready(0), request('webgl2')]);
  expect(changing).toMatchObject({ phase: 'disposing', activeBackend: 'webgpu', requestedBackend: 'webgl2' });
  expect(follow([disposed], changing)).toMatchObject({ generation: 1, activeBackend: 'webgl2' });
  // The old canvas is already going, so returning to its backend still ends in generation 1 and
  // not in the old canvas.
  expect(follow([request('webgpu'), disposed], changing)).toMatchObject({
    generation: 1,
    activeBackend: 'webgpu',
  });
});

test('a renderer that could not be made stays away until another backend is asked for', () => {
  const failed = follow([{ type: 'renderer-failed', generation: 0, backend: 'webgpu' }]);
  // `toBe` asks for the very same object, so even a ready report for the current generation must
  // be ignored here.
  expect(follow([disposed, retried, lost(0, 5), ready(0)], failed)).toBe(failed);
  expect(follow([request('webgl2')], failed).phase).toBe('disposing');
});

test('what an earlier canvas reports, and what nobody knows, changes nothing', () => {
  // Leaves generation 1 starting on webgpu: reports that name 0 are stale, the request for webgpu
  // asks for nothing new, and no disposal is left to complete.
  const state = follow([ready(0), lost(0, 1000), disposed]);
  const actions = [
    ready(0),
    lost(0, 2000),
    { type: 'renderer-failed', generation: 0 } as const,
    request('webgpu'),
    request('metal' as 'webgpu'),
    retried,
    disposed,
  ];
  expect(follow(actions, state)).toBe(state);
});
