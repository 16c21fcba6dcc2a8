import { expect, test } from 'vitest';
import type { FrameReceipt } from '../../visualizer/loop/frameReceipt';
import { createPreviewCompletionTracker } from './previewCompletion';

const seen = { renderedCameraPosition: { x: 1, y: 2, z: 3 }, renderedObservation: { frameId: 7 } };
const frame = (startedAtMs: number, submittedAtMs: number, completedAtMs: number) =>
  ({ ...seen, timing: { startedAtMs, submittedAtMs, completedAtMs } }) as FrameReceipt;

test('a frame counts once, when its times are possible and its preview lives', () => {
  const tracker = createPreviewCompletionTracker({ canvasId: 'c', rendererGeneration: 0, rendering: true });
  const first = frame(1, 2, 3);
  expect(tracker.record(first)).toBe(false);
  tracker.activate();
  expect(
    [first, first, frame(2, 1, 3), frame(1, 2, Number.NaN), {} as FrameReceipt].map(tracker.record),
  ).toEqual([true, false, false, false, false]);
  tracker.revoke();
  expect(tracker.record(frame(4, 5, 6))).toBe(false);
  expect(tracker.readCompletion()).toMatchObject({
    completedFrameCount: 1,
    active: false,
    lastGpuCompletedAtMs: 3,
    lastRenderedCameraPosition: { x: 1, y: 2, z: 3 },
    lastRenderedObservation: { frameId: 7 },
  });
});
