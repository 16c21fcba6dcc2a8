/*
 * Chooses the render quality profile of a scene in one of two ways. An external output takes the
 * profile it was sent, changing only traaEnabled; without a usable one it falls back to its preset
 * and target rate. Any other context is resolved as a preview.
 */
import {
  applyRenderProfilePostProcessOverrides,
  normalizePerformanceProfile,
  normalizePerformanceTargetFps,
  normalizeRenderPostProcessOverrides,
  normalizeRenderQualityProfile,
  type RenderContext,
  type RenderPostProcessOverrides,
  type RenderQualityProfile,
  resolveRenderQualityProfile,
} from '#engine';

/** Decides what a scene may spend: the program as it was told, a preview as this page's controls say. */
export function resolveSceneRenderProfile({
  performanceProfile,
  renderContext = 'preview',
  targetFps = null,
  resolvedRenderProfile = null,
  localPostProcessOverrides = null,
  traaEnabled = false,
}: {
  performanceProfile: unknown;
  renderContext?: RenderContext;
  targetFps?: number | null;
  resolvedRenderProfile?: unknown;
  localPostProcessOverrides?: RenderPostProcessOverrides | null;
  traaEnabled?: boolean;
}): RenderQualityProfile {
  const isExternal = renderContext === 'external-output';
  const commanded = isExternal ? normalizeRenderQualityProfile(resolvedRenderProfile) : null;
  if (commanded) return applyRenderProfilePostProcessOverrides(commanded, { traaEnabled });
  // Local overrides and traaEnabled count here only for a preview, where traaEnabled is spread
  // last and so wins over the same key in the local overrides.
  return resolveRenderQualityProfile({
    qualityPreset: normalizePerformanceProfile(performanceProfile),
    targetFps: normalizePerformanceTargetFps(targetFps),
    postProcessOverrides: isExternal
      ? null
      : { ...normalizeRenderPostProcessOverrides(localPostProcessOverrides), traaEnabled },
    renderContext: isExternal ? renderContext : 'preview',
  });
}
