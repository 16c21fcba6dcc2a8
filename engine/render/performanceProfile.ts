import { clamp } from '../numbers/clamp';

/** How the renderer governs its samples: toward 60 frames a second, toward a chosen rate, or not at all. */
export const PERFORMANCE_PROFILES = Object.freeze({
  auto: 'auto',
  custom: 'custom',
  maxQuality: 'max-quality',
});
export type PerformanceProfile = (typeof PERFORMANCE_PROFILES)[keyof typeof PERFORMANCE_PROFILES];

export const DEFAULT_PERFORMANCE_PROFILE: PerformanceProfile = PERFORMANCE_PROFILES.maxQuality;
export const MAX_QUALITY_PERFORMANCE_TARGET_FPS = 240;
export const MIN_TARGET_FPS = 24;
export const MAX_TARGET_FPS = 240;
export const DEFAULT_TARGET_FPS = 60;

export function normalizePerformanceProfile(value: unknown): PerformanceProfile {
  return value === 'auto' || value === 'custom' ? value : DEFAULT_PERFORMANCE_PROFILE;
}
export { normalizePerformanceProfile as normalizeRenderQualityPreset };

/** Reads a stored profile; older versions stored "none" for an ungoverned budget. */
export function normalizePersistedPerformanceProfile(value: unknown): PerformanceProfile {
  return value === 'none' ? PERFORMANCE_PROFILES.maxQuality : normalizePerformanceProfile(value);
}

export function isAdaptivePerformanceProfile(value: unknown): boolean {
  return normalizePerformanceProfile(value) !== PERFORMANCE_PROFILES.maxQuality;
}

export function normalizePerformanceTargetFps(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value)
    ? clamp(Math.round(value), MIN_TARGET_FPS, MAX_TARGET_FPS)
    : DEFAULT_TARGET_FPS;
}

/** The profile's name as people read it. */
export function describePerformanceProfile(value: unknown, targetFps: number | null = null): string {
  switch (normalizePerformanceProfile(value)) {
    case 'auto':
      return 'Auto';
    case 'custom':
      return Number.isFinite(targetFps)
        ? `Custom ${normalizePerformanceTargetFps(targetFps)} FPS target`
        : 'Custom';
    default:
      return 'Max Quality';
  }
}
