import { clamp, clamp01 } from '../numbers/clamp';

export const MIN_PRESENTATION_RAYMARCH_STEPS = 16;
export const MAX_PRESENTATION_RAYMARCH_STEPS = 192;

/** The sample budget at which the look was tuned; the renderer corrects other budgets toward it. */
export const REFERENCE_RAYMARCH_STEPS = 96;

/** Reads the budget that an adaptive profile starts with; null when there is none. */
export function normalizeStartupRaymarchSteps(value: unknown): number | null {
  return typeof value === 'number' && Number.isFinite(value)
    ? clamp(Math.round(value), MIN_PRESENTATION_RAYMARCH_STEPS, MAX_PRESENTATION_RAYMARCH_STEPS)
    : null;
}

export function normalizeRaymarchStepCount(steps: number | null | undefined): number {
  return Math.max(1, Math.round(steps || 0));
}

/** Brightens a picture of few samples a little, because it misses thin bright sheets. */
export function resolveStepCompensation(steps: number | null | undefined): number {
  const ratio = REFERENCE_RAYMARCH_STEPS / normalizeRaymarchStepCount(steps);
  return ratio <= 1 ? 1 : Math.min(1.08, ratio ** 0.18);
}

/** How far bloom is held back, since it would smear the noise of a very small budget: 0 from 40 samples up, 1 at 16. */
export function resolveLowStepBloomGuard(steps: number | null | undefined): number {
  return clamp01((40 - normalizeRaymarchStepCount(steps)) / 24);
}
