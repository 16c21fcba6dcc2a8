import { afterEach, expect, test, vi } from 'vitest';
import { resolveGpuCompletionSource } from './gpuCompletion';
import type { FencingContext } from './webGlFenceTracker';

afterEach(() => void vi.restoreAllMocks());

function createContext() {
  const signalled = new Set<unknown>();
  const deleted: unknown[] = [];
  let lost = false;
  let count = 0;
  const context = {
    SYNC_GPU_COMMANDS_COMPLETE: 1,
    SYNC_STATUS: 2,
    SIGNALED: 3,
    fenceSync: () => ++count,
    getSyncParameter: (sync: unknown) => (signalled.has(sync) ? 3 : 0),
    deleteSync: (sync: unknown) => void deleted.push(sync),
    isContextLost: () => lost,
    flush: () => {},
  } as unknown as FencingContext;
  return { context, signalled, deleted, lose: () => (lost = true), count: () => count };
}

test('WebGPU bounds submissions, WebGL2 only measures, anything else says nothing', async () => {
  const onSubmittedWorkDone = () => Promise.resolve('done');
  const onWebGpu = resolveGpuCompletionSource({ device: { queue: { onSubmittedWorkDone } } });
  expect(await onWebGpu.completeSubmittedWork!()).toBe('done');
  expect(onWebGpu.boundsSubmissions).toBeUndefined();
  const { context } = createContext();
  const onWebGl = resolveGpuCompletionSource({ gl: context });
  expect(onWebGl.boundsSubmissions).toBe(false);
  expect(resolveGpuCompletionSource({ gl: context }).completeSubmittedWork).toBe(
    onWebGl.completeSubmittedWork,
  );
  expect(resolveGpuCompletionSource({})).toEqual({});
});

test('a fence settles when it signals, when it is too old, and when the context is lost', async () => {
  const gpu = createContext();
  const complete = resolveGpuCompletionSource({ gl: gpu.context }).completeSubmittedWork!;
  const order: string[] = [];
  const first = complete().then(() => order.push('first'));
  const second = complete().then(() => order.push('second'));
  await new Promise((resolve) => setTimeout(resolve, 10));
  expect(order).toEqual([]);
  gpu.signalled.add(1).add(2);
  await Promise.all([first, second]);
  expect(order).toEqual(['first', 'second']);
  expect(gpu.deleted).toEqual([1, 2]);

  const stuck = complete();
  const nowMs = performance.now();
  vi.spyOn(performance, 'now').mockReturnValue(nowMs + 1001);
  await stuck;
  expect(gpu.deleted).toEqual([1, 2, 3]);

  const interrupted = complete();
  gpu.lose();
  await interrupted;
  await complete();
  expect(gpu.deleted).toHaveLength(3);
  expect(gpu.count()).toBe(4);
});
