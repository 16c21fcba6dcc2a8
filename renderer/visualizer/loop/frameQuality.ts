import type { WebGPURenderer } from 'three/webgpu';
import { RAYMARCH_DEFAULTS } from '#engine';
import { isSoftwareRenderer } from '../gpu/softwareAdapter';
import { applyRaymarchStepBudget } from '../runtime/stepBudget';
import type { Frame, FrameInput } from './frame';
import type { LoopContext } from './loopContext';

const softwareRenderers = new WeakMap<WebGPURenderer, boolean>();

/** Asked once for each renderer: on WebGL2 the answer has to come from the GPU process. */
export function drawsInSoftware(renderer: WebGPURenderer): boolean {
  const known = softwareRenderers.get(renderer) ?? isSoftwareRenderer(renderer);
  softwareRenderers.set(renderer, known);
  return known;
}

/** Whether a machine without a GPU shows only the small logo, which it can draw sharp. */
export const restsInSoftware = ({ governor }: LoopContext, { runtimeState }: Frame['instrument']): boolean =>
  governor.reason === 'software-adapter' && runtimeState.idleOverlay.visible;

/** Lets a GPU that can't keep up draw less; null where nothing is governed, else the number of steps. */
export function govern(context: LoopContext, { instrument, diagnostics, input }: Frame): number | null {
  const { governor, props, appliedControls } = context;
  const { runtimeState } = instrument;
  const topology = runtimeState.observationTopology;
  const waiting = runtimeState.observationHistory?.read().queued ?? 0;
  const hopSize = topology ? topology.spectrum.hopSize / topology.sampleRate : 0;
  const steps = governor.update({
    diagnostics,
    isSoftwareRenderer: drawsInSoftware(props.gl),
    backlogSeconds: waiting * hopSize,
    stepBudget: Math.round(appliedControls.raymarchSteps ?? RAYMARCH_DEFAULTS.raymarchSteps),
    fullPixels: countPixels(input),
    counts: topology !== null && !context.presentations.hasRested,
  });
  const { rung, reason, targetFps } = governor;
  runtimeState.observationMerging.enabled = rung !== null;
  const isResting = restsInSoftware(context, instrument);
  const sizeScale = scaleCanvas(context, input, isResting ? 1 : (rung?.sizeScale ?? 1));
  Object.assign(diagnostics.slowGpu, {
    reason,
    targetFps,
    smaaGivenUp: rung !== null && !rung.smaa && !isResting,
    sizeScale,
    stepLimit: rung?.stepLimit ?? null,
  });
  if (steps !== null) applyRaymarchStepBudget(runtimeState, appliedControls, steps);
  return steps;
}

const countPixels = ({ surfaceSize, canvasPixelRatio = 1 }: FrameInput) =>
  surfaceSize.width * surfaceSize.height * canvasPixelRatio ** 2;

/** Draws at a share of the canvas's own size, which the page stretches again; answers the share. */
function scaleCanvas(context: LoopContext, { canvasPixelRatio }: FrameInput, sizeScale: number): number {
  const { gl, outputCompositorFrameTransfer } = context.props;
  // A compositor gets its frames in the size that it has asked for.
  const share = canvasPixelRatio === undefined || outputCompositorFrameTransfer ? 1 : sizeScale;
  if (share !== 1 || context.canvasShare !== 1) {
    const pixelRatio = (canvasPixelRatio ?? 1) * share;
    if (gl.getPixelRatio() !== pixelRatio) gl.setPixelRatio(pixelRatio);
  }
  context.canvasShare = share;
  return share;
}
