/** Moves a value toward its target by the same fraction for the same time, however the time is cut into steps. */
export function approachExponentially(
  current: number,
  target: number,
  rate: number,
  elapsed: number,
): number {
  return current + (target - current) * (1 - Math.exp(-Math.max(0, rate) * Math.max(0, elapsed)));
}
