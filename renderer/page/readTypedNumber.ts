/** One number, whatever stands behind it; a second one makes it a list, or a number with its thousands set apart. */
const TYPED_NUMBER = /^\s*([+-]?(?:\d+(?:[.,]\d*)?|[.,]\d+)(?:e[+-]?\d+)?)\D*$/i;

/** Reads what somebody typed or pasted, with a point or a comma as decimal sign; null when it is no number. */
export function readTypedNumber(text: string): number | null {
  const number = Number(TYPED_NUMBER.exec(text)?.[1]?.replace(',', '.') ?? Number.NaN);
  return Number.isFinite(number) ? number : null;
}
