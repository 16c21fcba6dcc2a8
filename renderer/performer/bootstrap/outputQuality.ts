import {
  normalizePerformanceProfile,
  normalizePerformanceTargetFps,
  type PerformanceProfile,
  type RenderQualityProfile,
  resolveRenderQualityProfile,
} from '#engine';

/** How much the output may spend on its picture. */
export interface OutputQuality {
  readonly qualityPreset: PerformanceProfile;
  readonly customTargetFps: number;
}

export function normalizeOutputQualitySelection(
  quality: { readonly [Field in keyof OutputQuality]?: unknown },
): OutputQuality {
  return {
    qualityPreset: normalizePerformanceProfile(quality.qualityPreset),
    customTargetFps: normalizePerformanceTargetFps(quality.customTargetFps),
  };
}

export function readControlsQualitySelection(controls: {
  readonly renderQualityPreset?: unknown;
  readonly customTargetFps?: unknown;
}): OutputQuality {
  return normalizeOutputQualitySelection({
    qualityPreset: controls.renderQualityPreset,
    customTargetFps: controls.customTargetFps,
  });
}

export function resolveOutputRenderProfile(quality: OutputQuality): RenderQualityProfile {
  const { qualityPreset, customTargetFps } = normalizeOutputQualitySelection(quality);
  return resolveRenderQualityProfile({
    qualityPreset,
    targetFps: customTargetFps,
    renderContext: 'external-output',
  });
}
