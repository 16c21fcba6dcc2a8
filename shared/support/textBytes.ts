const encoder = new TextEncoder();

/** The length of a text in UTF-8. */
export function byteLength(text: string): number {
  return encoder.encode(text).length;
}

/** The length of a value as JSON; infinite when it can't be written, so that every limit refuses it. */
export function jsonByteLength(value: unknown): number {
  try {
    return byteLength(JSON.stringify(value ?? null));
  } catch {
    return Number.POSITIVE_INFINITY;
  }
}

/** Trims a text and cuts it to so many bytes, between two characters. */
export function trimToMaxBytes(text: string, maxBytes: number): string {
  const trimmed = text.trim();
  const { read } = encoder.encodeInto(trimmed, new Uint8Array(maxBytes));
  return trimmed.slice(0, read);
}
