import { transferCanvasToCompositor } from './canvasTransfer';
import type { FrameReceipt, OutputCompositorFrame } from './frameReceipt';
import { createGpuSubmissionGate, type GpuSubmissionGate } from './gpuSubmissionGate';

/** How a renderer tells that the GPU has finished; an empty record where it can't. */
export interface GpuCompletionSource {
  completeSubmittedWork?: () => Promise<unknown>;
  /** Whether to hold back the next frame until the last one is finished; true unless said otherwise. */
  boundsSubmissions?: boolean;
}

interface FrameProduction {
  /** Draws the frame and submits it, before `produce` returns. */
  render: () => void;
  renderCanvas?: HTMLCanvasElement | OffscreenCanvas | null;
  transferRequired?: boolean;
  onFrame?: ((frame: OutputCompositorFrame) => void) | null;
  onStageRender?: (receipt: FrameReceipt) => void;
  onError?: (error: unknown) => void;
  receipt?: FrameReceipt;
}

/**
 * Draws frames one at a time and reports each only when the GPU has finished it. Binding another renderer
 * fences off everything that the old one still has under way: its late frames reach nobody.
 */
interface FrameProducer {
  bindRenderer(renderer: object | null, completion?: GpuCompletionSource): boolean;
  canProduce(): boolean;
  measuresGpuCompletion(): boolean;
  /** Whether the frame was drawn, finished and reported. */
  produce(production: FrameProduction): Promise<boolean>;
  detach(): void;
}

export function createFrameProducer({ transferFrame = transferCanvasToCompositor } = {}): FrameProducer {
  let boundRenderer: object | null = null;
  let generation = 0;
  let gate: GpuSubmissionGate | null = null;
  let unboundedCompletion: (() => Promise<unknown>) | null = null;
  let transferInFlight: object | null = null;

  function bindRenderer(renderer: object | null, completion: GpuCompletionSource = {}) {
    if (renderer === boundRenderer) return false;
    boundRenderer = renderer;
    generation += 1;
    gate?.drain().catch(() => {});
    const { completeSubmittedWork, boundsSubmissions = true } = renderer ? completion : {};
    gate =
      completeSubmittedWork && boundsSubmissions ? createGpuSubmissionGate({ completeSubmittedWork }) : null;
    unboundedCompletion = completeSubmittedWork && !boundsSubmissions ? completeSubmittedWork : null;
    transferInFlight = null;
    return true;
  }

  const canProduce = () => boundRenderer !== null && !transferInFlight && (!gate || gate.canSubmit());

  async function produce({
    render,
    renderCanvas,
    transferRequired = false,
    onFrame,
    onStageRender,
    onError,
    receipt,
  }: FrameProduction) {
    if (!canProduce() || (transferRequired && typeof onFrame !== 'function')) return false;
    const ownGeneration = generation;
    const isCurrent = () => generation === ownGeneration && boundRenderer !== null;
    const production = {};
    const deliver = (frame: OutputCompositorFrame) => {
      if (isCurrent()) onFrame!(frame);
      else frame.bitmap.close();
    };
    try {
      render();
      const completion = gate ? gate.markSubmitted() : unboundedCompletion?.();
      let transfer: Promise<boolean> | true = true;
      if (transferRequired) {
        transferInFlight = production;
        transfer = transferFrame(renderCanvas!, deliver);
      }
      const [, transferred] = await Promise.all([completion, transfer]);
      if (!isCurrent() || transferred !== true) return false;
      onStageRender?.(receipt ?? ({} as FrameReceipt));
      return true;
    } catch (error) {
      if (isCurrent()) onError?.(error);
      return false;
    } finally {
      if (transferInFlight === production) transferInFlight = null;
    }
  }

  return {
    bindRenderer,
    canProduce,
    measuresGpuCompletion: () => gate !== null || unboundedCompletion !== null,
    produce,
    detach: () => void bindRenderer(null),
  };
}
