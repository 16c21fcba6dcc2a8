const UNKNOWN = 'Unknown error';

/** The text of anything that was thrown, for a status or a message: never empty, and it never throws itself. */
export function readErrorMessage(error: unknown): string {
  try {
    if (error instanceof Error && typeof error.message === 'string' && error.message) return error.message;
    return String(error ?? '') || UNKNOWN;
  } catch {
    return UNKNOWN;
  }
}
