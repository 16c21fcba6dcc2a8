import type { WebGPURenderer } from 'three/webgpu';
import { RAYMARCH_DEFAULTS } from '#engine';
import type { RuntimeDiagnostics } from '../diagnostics/runtimeDiagnostics';
import { readLongestSide } from '../gpu/createVisualizerRenderer';
import { isSoftwareRenderer } from '../gpu/softwareAdapter';
import { applyRaymarchStepBudget } from '../runtime/stepBudget';
import type { Frame, FrameInput } from './frame';
import type { LoopContext } from './loopContext';
import type { PictureDetail } from './pictureDetail';

const softwareRenderers = new WeakMap<WebGPURenderer, boolean>();

/** Asked once for each renderer: on WebGL2 the answer has to come from the GPU process. */
export function drawsInSoftware(renderer: WebGPURenderer): boolean {
  const known = softwareRenderers.get(renderer) ?? isSoftwareRenderer(renderer);
  softwareRenderers.set(renderer, known);
  return known;
}

/** Whether a machine without a GPU shows only the small logo, which it can draw sharp. */
export const restsInSoftware = ({ props }: LoopContext, { runtimeState }: Frame['instrument']): boolean =>
  drawsInSoftware(props.gl) && runtimeState.idleOverlay.visible;

/** Whether another frame was finished since the last call, so that there is something new to judge the GPU by. */
export function hasNewTiming(context: LoopContext, { lastCompletedFrameAtMs }: RuntimeDiagnostics): boolean {
  const isNew = lastCompletedFrameAtMs !== null && lastCompletedFrameAtMs !== context.judgedFrameAtMs;
  context.judgedFrameAtMs = lastCompletedFrameAtMs;
  return isNew;
}

/** Finds out what a GPU that can't keep up has to give up; answers its steps, or null where nothing is governed. */
export function govern(
  context: LoopContext,
  { instrument, diagnostics, input }: Frame,
  { isSoundRunning, counts }: { readonly isSoundRunning: boolean; readonly counts: boolean },
): number | null {
  const { governor, props, appliedControls } = context;
  governor.update({
    diagnostics,
    isSoftwareRenderer: drawsInSoftware(props.gl),
    isSoundRunning,
    stepBudget: Math.round(appliedControls.raymarchSteps ?? RAYMARCH_DEFAULTS.raymarchSteps),
    fullPixels: countPixels(input),
    // What the logo took says nothing of the pictures of a sound.
    counts: counts && Number.isFinite(context.lastSoundShownAtMs),
  });
  // Between two frames that nobody sees, more sound may arrive than can wait.
  instrument.runtimeState.observationMerging.enabled = governor.rung !== null || input.isUnseen;
  return governor.steps;
}

const countPixels = ({ surfaceSize, canvasPixelRatio = 1 }: FrameInput) =>
  surfaceSize.width * surfaceSize.height * canvasPixelRatio ** 2;

/** Gives the next draw its size and its steps; answers whether there is time to smooth its edges. */
export function applyDetail(
  context: LoopContext,
  { instrument, diagnostics, input }: Frame,
  detail: PictureDetail,
): { readonly smaaAffordable: boolean } {
  const { governor, appliedControls } = context;
  const { runtimeState } = instrument;
  // The logo is small enough for any GPU.
  const rung = detail === 'full' || runtimeState.idleOverlay.visible ? null : governor.rung;
  if (governor.rung || detail === 'full')
    applyRaymarchStepBudget(runtimeState, appliedControls, rung && governor.steps);
  runtimeState.volumeMesh.userData.raymarchRaysFor = rung?.raysFor ?? 'pixels';
  const smaaAffordable = rung?.smaa ?? true;
  Object.assign(diagnostics.slowGpu, {
    reason: governor.reason,
    targetFps: governor.targetFps,
    smaaGivenUp: !smaaAffordable,
    sizeScale: scaleCanvas(context, input, rung?.sizeScale ?? 1),
    stepLimit: rung?.stepLimit ?? null,
    raysFor: rung?.raysFor ?? 'pixels',
  });
  return { smaaAffordable };
}

/** Draws at a share of the canvas's own size, which the page stretches again; answers the share. */
function scaleCanvas(
  context: LoopContext,
  { canvasPixelRatio, surfaceSize }: FrameInput,
  sizeScale: number,
): number {
  const { gl, outputCompositorFrameTransfer } = context.props;
  const isFixed = canvasPixelRatio === undefined || outputCompositorFrameTransfer;
  const longestSide = Math.max(surfaceSize.width, surfaceSize.height) * (canvasPixelRatio ?? 1);
  // A compositor gets its frames in the size that it has asked for.
  const share = isFixed ? 1 : Math.min(sizeScale, readLongestSide(gl) / longestSide);
  if (share !== 1 || context.canvasShare !== 1) {
    const pixelRatio = (canvasPixelRatio ?? 1) * share;
    if (gl.getPixelRatio() !== pixelRatio) gl.setPixelRatio(pixelRatio);
  }
  context.canvasShare = share;
  return share;
}
