import {
  RENDER_CONTEXTS,
  type RenderQualityProfile,
  resolveOutputDisplayFrameRate,
  resolveRenderQualityProfile,
} from '#engine';
import { type FrameSize, getOutputResolutionPreset, type OutputConfig } from '#shared';

/** How long each step of a start may take at 1920 × 1080. */
const START_TIMEOUT_MS = 8000;
const REFERENCE_PIXELS = 1920 * 1080;
/** How much longer the steps may take at most, for a larger program. */
const MAX_SCALES = Object.freeze({ stageReady: 4, firstPublish: 8, liveStart: 8 });
type OutputStartStep = keyof typeof MAX_SCALES;

export interface OutputProfileRuntime {
  resolveCurrentExternalOutputProfile(): RenderQualityProfile;
  resolveTimeoutBudgetMs(step: OutputStartStep): number;
  /** How often a second a stage window paints. */
  resolveFrameRate(): number;
}

/** How the program is rendered for its outputs, and how much patience that needs. */
export function createOutputProfileRuntime({
  getConfig,
  getRequestedFrameSize,
  hasSlowStart,
  patienceScale,
}: {
  getConfig(): Readonly<OutputConfig>;
  /** Of the stage; a display's own pixels, where it fills one. */
  getRequestedFrameSize(): FrameSize | null;
  /** A packaged program reads all of itself anew at its first start. */
  readonly hasSlowStart: boolean;
  /** How many times longer everything may take than with a GPU. */
  readonly patienceScale: () => number;
}): OutputProfileRuntime {
  const getFrameSize = () =>
    getRequestedFrameSize() ?? getOutputResolutionPreset(getConfig().resolutionPreset);

  function resolveCurrentExternalOutputProfile() {
    const { qualityPreset, customTargetFps } = getConfig();
    const { width, height } = getFrameSize();
    return resolveRenderQualityProfile({
      qualityPreset,
      targetFps: customTargetFps,
      outputWidth: width,
      outputHeight: height,
      renderContext: RENDER_CONTEXTS.externalOutput,
    });
  }

  return {
    resolveCurrentExternalOutputProfile,
    resolveTimeoutBudgetMs(step) {
      const { width, height } = getFrameSize();
      const size = Math.max(1, (width * height) / REFERENCE_PIXELS);
      const scale = Math.min(MAX_SCALES[step], size * (hasSlowStart ? 2 : 1));
      return Math.round(START_TIMEOUT_MS * scale * patienceScale());
    },
    resolveFrameRate: () => resolveOutputDisplayFrameRate(resolveCurrentExternalOutputProfile()),
  };
}
