import type { WebGPURenderer } from 'three/webgpu';
import { whenFrameShown } from '../gpu/createVisualizerRenderer';
import type { GpuCompletionSource } from './frameProducer';
import { createWebGlFenceTracker, type FencingContext } from './webGlFenceTracker';

/** What a renderer's backend may offer to tell when the GPU is done. */
interface CompletingBackend {
  readonly isWebGPUBackend?: boolean;
  readonly isWebGLBackend?: boolean;
  readonly device?: { readonly queue?: { onSubmittedWorkDone?(): Promise<unknown> } } | null;
  readonly gl?: FencingContext | null;
}

/** One tracker for each context, however often a renderer is asked. */
const fenceTrackers = new WeakMap<FencingContext, () => Promise<void>>();

export function resolveGpuCompletionSource(
  backend: CompletingBackend | null | undefined,
): GpuCompletionSource {
  const queue = backend?.device?.queue;
  if (queue) return { completeSubmittedWork: () => queue.onSubmittedWorkDone!() };
  const context = backend?.gl;
  if (!context || typeof context.fenceSync !== 'function') return {};
  let completeSubmittedWork = fenceTrackers.get(context);
  if (!completeSubmittedWork) {
    completeSubmittedWork = createWebGlFenceTracker(context);
    fenceTrackers.set(context, completeSubmittedWork);
  }
  // Fences are only polled, so holding frames back by them would waste up to two milliseconds of each.
  return { completeSubmittedWork, boundsSubmissions: false };
}

/**
 * Without a GPU a frame is finished when it stands on the canvas, a copy later; and whoever hears of it may read that
 * canvas in the same task. What draws no frame is finished with its work.
 */
export function createShownFrameCompletion(renderer: WebGPURenderer, completeWork: () => Promise<unknown>) {
  let last = whenFrameShown(renderer);
  return () => {
    const shown = whenFrameShown(renderer);
    const isNew = shown !== last;
    last = shown;
    return isNew ? shown : completeWork();
  };
}
