import type { GpuCompletionSource } from './frameProducer';
import { createWebGlFenceTracker, type FencingContext } from './webGlFenceTracker';

/** What a renderer's backend may offer to tell when the GPU is done. */
export interface CompletingBackend {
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
