/** Keeps a value within bounds; anything that is not finite, plus infinity included, becomes the lower bound. */
export function clamp(value: number, min: number, max: number): number {
  return Number.isFinite(value) ? Math.min(max, Math.max(min, value)) : min;
}

export function clamp01(value: number): number {
  return clamp(value, 0, 1);
}
