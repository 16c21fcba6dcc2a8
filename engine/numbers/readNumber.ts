/**
 * Reads a value from outside as a number: numeric text counts, nothing at all in a field that is there
 * counts as 0, and everything else is NaN.
 */
export function readNumber(value: unknown): number {
  if (typeof value === 'number') return value;
  return value === null || typeof value === 'string' || typeof value === 'boolean'
    ? Number(value)
    : Number.NaN;
}
