/*
 * Drives the queue through requests and finished frames on a fake clock, with a mock in place of
 * the renderer. Requests pile up on the pending frame and its follow-up; each consume reports the
 * first and moves the second into its place.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createStageRenderRequestQueue } from './renderRequestQueue';

const requestRender = vi.fn();
let queue: ReturnType<typeof createStageRenderRequestQueue>;
beforeEach(() => {
  vi.useFakeTimers({ now: 1000 });
  requestRender.mockClear();
  queue = createStageRenderRequestQueue({ requestRender });
});
afterEach(() => vi.useRealTimers());

test('many requests become one frame and one more, reported under the weightiest reason', () => {
  queue.requestStageRender('authoritative-camera');
  for (const reason of ['authoritative-live-stop', 'authoritative-controls', 'bootstrap'] as const) {
    queue.requestStageRender(reason);
  }
  // Equal weight doesn't displace a reason, so 'bootstrap' stays.
  queue.requestStageRender('authoritative-bootstrap');
  const first = queue.consumeRenderedMetadata(1040);
  expect(first).toEqual({
    triggeredFollowup: true,
    renderMetadata: {
      renderRequestedAtMs: 1000,
      renderRequestReason: 'bootstrap',
      coalescedRequestCount: 4,
      renderCompletedAtMs: 1040,
    },
  });
  // The follow-up began with the second request, so of five requests it counts three beyond its
  // own first.
  const second = queue.consumeRenderedMetadata();
  expect(second).toMatchObject({ triggeredFollowup: false, renderMetadata: { coalescedRequestCount: 3 } });
  expect(queue.consumeRenderedMetadata().renderMetadata).toMatchObject({ renderRequestReason: null });
});

test('live controls that come during a frame are for the next one, and neither they nor the rhythm hurry it', () => {
  queue.requestStageRender('authoritative-camera');
  queue.requestStageRender('authoritative-live-controls');
  // This joins the pending frame, hence its count of 1, while the live controls went to the
  // follow-up alone.
  queue.requestStageRender('authoritative-render-loop');
  expect(requestRender).toHaveBeenCalledTimes(1);
  expect(queue.getPendingRequest()).toMatchObject({
    renderRequestReason: 'authoritative-camera',
    coalescedRequestCount: 1,
  });
  queue.consumeRenderedMetadata();
  expect(requestRender).toHaveBeenCalledTimes(2);
  expect(queue.getPendingRequest()?.renderRequestReason).toBe('authoritative-live-controls');
});

test('a frame that never comes is asked for again by the rhythm, whatever becomes of the time of day', () => {
  queue.requestStageRender('authoritative-render-loop');
  // Only the time of day jumps back; the wait is measured with performance.now().
  vi.setSystemTime(0);
  const tick = () => {
    vi.advanceTimersByTime(16);
    queue.requestStageRender('authoritative-render-loop');
  };
  for (let frame = 0; frame < 10; frame++) tick();
  expect(requestRender).toHaveBeenCalledTimes(1);
  // Ten ticks made 160 ms; the 63rd reaches 1008 ms, past the patience of 1000, and the seven
  // after it start a new wait.
  for (let frame = 0; frame < 60; frame++) tick();
  expect(requestRender).toHaveBeenCalledTimes(2);
  // Merging keeps the time of the first request.
  expect(queue.consumeRenderedMetadata().renderMetadata.renderRequestedAtMs).toBe(1000);
});
