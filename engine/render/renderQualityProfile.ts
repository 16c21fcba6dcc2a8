import { isRecord } from '../contracts/fieldChecks';
import {
  DEFAULT_TARGET_FPS,
  MAX_QUALITY_PERFORMANCE_TARGET_FPS,
  MAX_TARGET_FPS,
  MIN_TARGET_FPS,
  normalizePerformanceProfile,
  normalizePerformanceTargetFps,
  normalizePersistedPerformanceProfile,
  type PerformanceProfile,
} from './performanceProfile';
import { normalizeStartupRaymarchSteps } from './raymarchSteps';

/** Where a picture is rendered: in a window of the application, or as the program for an output. */
export const RENDER_CONTEXTS = Object.freeze({ preview: 'preview', externalOutput: 'external-output' });
export type RenderContext = (typeof RENDER_CONTEXTS)[keyof typeof RENDER_CONTEXTS];

const ADAPTIVE_STARTUP_STEPS = 32;

/**
 * What one renderer may spend and which passes it may run. The adaptive sample governor, the
 * post-process pipeline and the pacing of the program output all read this one record.
 */
export interface RenderQualityProfile {
  qualityPreset: PerformanceProfile;
  targetFps: number;
  /** The sample budget that an adaptive profile starts with; null when samples are not governed. */
  startupRaymarchSteps: number | null;
  traaEnabled: boolean;
  /** False holds bloom off whatever its control says. */
  bloomAllowed: boolean;
  /** True shows the bare carrier radiance, without anti-aliasing. */
  carrierTruthEnabled: boolean;
  renderContext: RenderContext;
}

/** The post-process switches that a caller sets over a profile's own. */
export type RenderPostProcessOverrides = Partial<
  Pick<RenderQualityProfile, 'bloomAllowed' | 'traaEnabled' | 'carrierTruthEnabled'>
>;

const OVERRIDE_KEYS = ['bloomAllowed', 'traaEnabled', 'carrierTruthEnabled'] as const;

function normalizeRenderContext(value: unknown): RenderContext {
  return value === RENDER_CONTEXTS.externalOutput ? value : RENDER_CONTEXTS.preview;
}

export function resolveStartupRaymarchSteps({
  qualityPreset,
}: {
  qualityPreset: PerformanceProfile;
}): number | null {
  return qualityPreset === 'max-quality' ? null : ADAPTIVE_STARTUP_STEPS;
}

export function buildRenderQualityProfile({
  qualityPreset,
  targetFps,
  startupRaymarchSteps,
  traaEnabled,
  bloomAllowed = true,
  carrierTruthEnabled = false,
  renderContext,
}: Omit<RenderQualityProfile, 'bloomAllowed' | 'carrierTruthEnabled'> &
  RenderPostProcessOverrides): RenderQualityProfile {
  return {
    qualityPreset,
    targetFps,
    startupRaymarchSteps,
    traaEnabled,
    bloomAllowed,
    carrierTruthEnabled,
    renderContext,
  };
}

interface ResolvedTarget {
  normalizedPerformanceProfile: PerformanceProfile;
  /** The user's own target; only the custom profile follows it. */
  resolvedTargetFps: number;
}

export function resolveProfileTargetFps({
  normalizedPerformanceProfile,
  resolvedTargetFps,
}: ResolvedTarget): number {
  if (normalizedPerformanceProfile === 'max-quality') return MAX_QUALITY_PERFORMANCE_TARGET_FPS;
  return normalizedPerformanceProfile === 'custom' ? resolvedTargetFps : DEFAULT_TARGET_FPS;
}

export function resolveProfile({
  normalizedPerformanceProfile,
  resolvedTargetFps,
  renderContext,
}: ResolvedTarget & { renderContext: RenderContext }): RenderQualityProfile {
  return buildRenderQualityProfile({
    qualityPreset: normalizedPerformanceProfile,
    targetFps: resolveProfileTargetFps({ normalizedPerformanceProfile, resolvedTargetFps }),
    startupRaymarchSteps: resolveStartupRaymarchSteps({ qualityPreset: normalizedPerformanceProfile }),
    traaEnabled: false,
    renderContext,
  });
}

export function normalizeRenderPostProcessOverrides(value: unknown): RenderPostProcessOverrides | null {
  if (!isRecord(value)) return null;
  const overrides: RenderPostProcessOverrides = {};
  for (const key of OVERRIDE_KEYS) {
    const flag = value[key];
    if (typeof flag === 'boolean') overrides[key] = flag;
  }
  return Object.keys(overrides).length > 0 ? overrides : null;
}

export function applyRenderProfilePostProcessOverrides<
  Profile extends RenderQualityProfile | null | undefined,
>(profile: Profile, overrides: unknown): Profile {
  const flags = normalizeRenderPostProcessOverrides(overrides);
  return profile && flags ? { ...profile, ...flags } : profile;
}

/** What a caller knows when it asks for a profile: the two controls, the place, and switches of its own. */
export interface RenderQualityProfileOptions extends RenderPostProcessOverrides {
  qualityPreset?: unknown;
  targetFps?: number | null;
  outputWidth?: number;
  outputHeight?: number;
  /** When given, the loose switches beside it count for nothing. */
  postProcessOverrides?: RenderPostProcessOverrides | null;
  renderContext?: unknown;
}

export function resolveRenderQualityProfile(options: RenderQualityProfileOptions = {}): RenderQualityProfile {
  const profile = resolveProfile({
    normalizedPerformanceProfile: normalizePerformanceProfile(options.qualityPreset),
    resolvedTargetFps: normalizePerformanceTargetFps(options.targetFps),
    renderContext: normalizeRenderContext(options.renderContext),
  });
  return applyRenderProfilePostProcessOverrides(profile, options.postProcessOverrides ?? options);
}

/** Reads a profile that another page or process built; null when it is none. */
export function normalizeRenderQualityProfile(value: unknown): RenderQualityProfile | null {
  if (!isRecord(value)) return null;
  const qualityPreset = normalizePersistedPerformanceProfile(value.qualityPreset);
  const adaptive = qualityPreset !== 'max-quality';
  return {
    qualityPreset,
    targetFps: adaptive ? normalizePerformanceTargetFps(value.targetFps) : MAX_QUALITY_PERFORMANCE_TARGET_FPS,
    startupRaymarchSteps: adaptive
      ? (normalizeStartupRaymarchSteps(value.startupRaymarchSteps) ?? ADAPTIVE_STARTUP_STEPS)
      : null,
    traaEnabled: value.traaEnabled === true,
    bloomAllowed: value.bloomAllowed !== false,
    carrierTruthEnabled: value.carrierTruthEnabled === true,
    renderContext: normalizeRenderContext(value.renderContext),
  };
}

export function readRenderProfileTargetFps(profile: unknown): number | null {
  const targetFps = isRecord(profile) ? profile.targetFps : null;
  return typeof targetFps === 'number' &&
    Number.isInteger(targetFps) &&
    targetFps >= MIN_TARGET_FPS &&
    targetFps <= MAX_TARGET_FPS
    ? targetFps
    : null;
}

/** Two profiles with the same key render alike, so only a new key is a reason to rebuild anything. */
export function buildRenderQualityProfileKey(value: unknown): string {
  const profile = normalizeRenderQualityProfile(value) ?? resolveRenderQualityProfile();
  return [
    profile.qualityPreset,
    profile.targetFps,
    profile.startupRaymarchSteps ?? 'no-startup',
    profile.renderContext,
    profile.traaEnabled ? 'traa' : 'no-traa',
    profile.bloomAllowed ? 'bloom' : 'no-bloom',
    profile.carrierTruthEnabled ? 'carrier-truth' : 'normal-output',
  ].join(':');
}

/** The paint rate of an offscreen output window: an ungoverned renderer still paints at the rate of a display. */
export function resolveOutputDisplayFrameRate(
  profile: { qualityPreset?: unknown; targetFps?: unknown } | null | undefined,
): number {
  return normalizePerformanceProfile(profile?.qualityPreset) === 'custom'
    ? normalizePerformanceTargetFps(profile?.targetFps)
    : DEFAULT_TARGET_FPS;
}
