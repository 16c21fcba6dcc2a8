import type { WebGPURenderer } from 'three/webgpu';
import {
  appendRendererGpuError,
  buildGpuErrorRecord,
  type GpuErrorRecord,
  readClassName,
  readGpuErrorMessage,
} from './rendererInfo';

export class WebGPURendererInitError extends Error {
  override readonly name = 'WebGPURendererInitError';
  constructor(cause: unknown) {
    super('WebGPU renderer initialization failed', { cause });
  }
}

class WebGPURendererRuntimeLossError extends Error {
  override readonly name = 'WebGPURendererRuntimeLossError';
  constructor(loss: GpuErrorRecord, cause: unknown) {
    super(`WebGPU renderer runtime lost: ${loss.message}`, cause ? { cause } : undefined);
  }
}

export type RuntimeFailureListener = (error: WebGPURendererRuntimeLossError, loss: GpuErrorRecord) => void;

/** Tells once, and only while it lives, that a renderer can't go on. */
type RuntimeLossReporter = (loss: GpuErrorRecord, cause: unknown) => void;

/** Messages of rejected error scopes that mean the device is gone. */
const POP_ERROR_SCOPE_LOSS_PATTERNS: readonly string[] = Object.freeze([
  'instance dropped in poperrorscope',
  'device lost during poperrorscope',
  'valid external instance reference no longer exists',
]);

/** The library declares its hooks narrower than it calls them. */
type HookedRenderer = {
  onError: (event: unknown) => void;
  onDeviceLost: (event: unknown) => void;
};

type HookOptions = {
  renderer: WebGPURenderer;
  forceWebGL: boolean;
  isDisposed: () => boolean;
  reportRuntimeLoss: RuntimeLossReporter;
};

export function createRuntimeLossReporter(
  isDisposed: () => boolean,
  onRuntimeFailure: RuntimeFailureListener | null,
): RuntimeLossReporter {
  let reported = false;
  return (loss, cause) => {
    if (reported || isDisposed()) return;
    reported = true;
    onRuntimeFailure?.(new WebGPURendererRuntimeLossError(loss, cause), loss);
  };
}

const lostRenderers = new WeakSet<WebGPURenderer>();

/** Whether its GPU has gone: from then on the canvas is empty. */
export const hasLostGpu = (renderer: WebGPURenderer): boolean => lostRenderers.has(renderer);

/** Records what the GPU reports outside of any call, and passes it on to whoever listened before. */
export function installRendererErrorHooks(options: HookOptions): void {
  const { renderer, forceWebGL, isDisposed, reportRuntimeLoss } = options;
  const hooks = renderer as unknown as HookedRenderer;
  const { onError, onDeviceLost } = hooks;
  hooks.onError = (event) => {
    if (isDisposed()) return;
    const rejected = (event as { kind?: unknown } | null)?.kind === 'error-scope-rejected';
    const kind = rejected ? 'error-scope-rejected' : 'uncaptured-error';
    appendRendererGpuError(renderer, forceWebGL, buildGpuErrorRecord(kind, event));
    onError.call(renderer, event);
  };
  hooks.onDeviceLost = (event) => {
    lostRenderers.add(renderer);
    if (isDisposed()) return;
    const loss = buildGpuErrorRecord('device-lost', event);
    appendRendererGpuError(renderer, forceWebGL, loss);
    onDeviceLost.call(renderer, event);
    reportRuntimeLoss(loss, (event as { originalEvent?: unknown } | null)?.originalEvent);
  };
}

const guardedDevices = new WeakSet<object>();

/**
 * Keeps a rejected error scope from reaching callers that never expect one: it is recorded, and when its message
 * says that the device is gone, reported as a loss.
 */
export function installPopErrorScopeGuard(
  renderer: WebGPURenderer,
  reportRuntimeLoss: RuntimeLossReporter,
): void {
  const { device } = renderer.backend as { device?: GPUDevice | null };
  if (typeof device?.popErrorScope !== 'function' || guardedDevices.has(device)) return;
  guardedDevices.add(device);
  const popErrorScope = device.popErrorScope.bind(device);
  device.popErrorScope = async () => {
    try {
      return await popErrorScope();
    } catch (failure) {
      const message = readGpuErrorMessage(failure);
      const event = {
        api: 'WebGPU',
        kind: 'error-scope-rejected',
        message,
        originalEvent: failure,
        reason: 'error-scope-rejected',
        type: (failure as Error | null)?.name || readClassName(failure) || 'Error',
      };
      (renderer as unknown as HookedRenderer).onError(event);
      if (POP_ERROR_SCOPE_LOSS_PATTERNS.some((pattern) => message.toLowerCase().includes(pattern))) {
        reportRuntimeLoss(buildGpuErrorRecord('error-scope-rejected', event), failure);
      }
      return null;
    }
  };
}
