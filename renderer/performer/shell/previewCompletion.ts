import type { FrameReceipt } from '../../visualizer/loop/frameReceipt';

/** What a local preview has drawn so far, for tools outside of the page. */
export interface PreviewCompletion {
  readonly canvasId: string;
  readonly rendererGeneration: number;
  readonly lifetimeId: string;
  readonly active: boolean;
  readonly desiredActive: boolean;
  readonly completedFrameCount: number;
  readonly lastCompletedAtWallTimeMs: number | null;
  readonly lastGpuCompletedAtMs: number | null;
  readonly lastRenderedCameraPosition: FrameReceipt['renderedCameraPosition'];
  readonly lastRenderedObservation: FrameReceipt['renderedObservation'];
}

interface PreviewCompletionTracker {
  activate(): void;
  revoke(): void;
  /** Whether the frame counts: each does once, and only while its preview lives. */
  record(receipt: FrameReceipt): boolean;
  isActive(): boolean;
  readCompletion(): PreviewCompletion;
}

export function createPreviewCompletionTracker({
  canvasId,
  rendererGeneration,
  rendering,
  now = Date.now,
}: {
  readonly canvasId: string;
  readonly rendererGeneration: number;
  readonly rendering: boolean;
  readonly now?: () => number;
}): PreviewCompletionTracker {
  const lifetimeId = crypto.randomUUID();
  const recorded = new WeakSet<FrameReceipt>();
  let isActive = false;
  let count = 0;
  let last: FrameReceipt | null = null;
  let lastCompletedAtWallTimeMs: number | null = null;
  return {
    activate() {
      isActive = rendering;
    },
    revoke() {
      isActive = false;
    },
    record(receipt) {
      const { startedAtMs, submittedAtMs, completedAtMs } = receipt.timing ?? {};
      // A missing time compares as false.
      const isInOrder = startedAtMs >= 0 && startedAtMs <= submittedAtMs && submittedAtMs <= completedAtMs;
      if (!isActive || !isInOrder || !Number.isFinite(completedAtMs) || recorded.has(receipt)) return false;
      recorded.add(receipt);
      count += 1;
      last = receipt;
      lastCompletedAtWallTimeMs = now();
      return true;
    },
    isActive: () => isActive,
    readCompletion: () => ({
      canvasId,
      rendererGeneration,
      lifetimeId,
      active: isActive,
      desiredActive: rendering,
      completedFrameCount: count,
      lastCompletedAtWallTimeMs,
      lastGpuCompletedAtMs: last?.timing.completedAtMs ?? null,
      lastRenderedCameraPosition: last?.renderedCameraPosition ? { ...last.renderedCameraPosition } : null,
      lastRenderedObservation: last?.renderedObservation ? { ...last.renderedObservation } : null,
    }),
  };
}
