import { UPDATE_DISK_FULL } from '#shared';

/** An error that other code tells apart by its code; without a sentence of its own, the code is its message. */
export function createFailure(code: string, message = code): Error & { readonly code: string } {
  return Object.assign(new Error(message), { code });
}

/** Gives a full disk its own code, and every other error this one. */
export const createWriteFailure = (error: unknown, code: string) =>
  createFailure(['ENOSPC', 'EDQUOT'].includes(readFailureCode(error)) ? UPDATE_DISK_FULL : code);

/** The code of whatever was thrown, or an empty text. */
export function readFailureCode(error: unknown): string {
  const code = (error as { readonly code?: unknown } | null | undefined)?.code;
  return typeof code === 'string' ? code : '';
}
