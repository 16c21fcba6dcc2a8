const MAX_UINT64 = 2n ** 64n - 1n;

/** The text itself when it is an unsigned 64-bit number in plain decimal digits, else null. */
export function normalizeUint64(value: unknown, positive = false): string | null {
  if (typeof value !== 'string' || !/^(0|[1-9]\d{0,19})$/.test(value)) return null;
  if (BigInt(value) > MAX_UINT64 || (positive && value === '0')) return null;
  return value;
}

/** A counter's next value, or null at its end: it never begins anew. */
export function nextUint64(value: bigint): bigint | null {
  return value < MAX_UINT64 ? value + 1n : null;
}
