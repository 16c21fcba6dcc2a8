import { readErrorMessage } from '#engine';

/** What failures of the output's configuration are told apart by, in the `code` of an error. */
export const OUTPUT_ERROR_CODES = Object.freeze({
  superseded: 'OUTPUT_CONFIG_SUPERSEDED',
  rejected: 'OUTPUT_CONFIG_REJECTED',
  failed: 'OUTPUT_CONFIG_FAILED',
  safetyContextChanged: 'OUTPUT_SAFETY_CONTEXT_CHANGED',
} as const);
type OutputErrorCode = (typeof OUTPUT_ERROR_CODES)[keyof typeof OUTPUT_ERROR_CODES];

export function createOutputError(code: OutputErrorCode, message: string): Error & { code: OutputErrorCode } {
  return Object.assign(new Error(message), { code });
}

/** Overtaken work is no failure: whoever waited for it finds the newer work's result in the status. */
export function createSupersededOutputConfigError(): Error {
  return createOutputError(OUTPUT_ERROR_CODES.superseded, 'Output configuration was superseded.');
}

export function isSupersededOutputConfigError(error: unknown): boolean {
  return (error as { code?: unknown } | null | undefined)?.code === OUTPUT_ERROR_CODES.superseded;
}

/** Says where a configuration failed. */
export function wrapConfigureError(scope: string, error: unknown): Error {
  const cause = error instanceof Error ? { cause: error } : undefined;
  const wrapped = new Error(`${scope}: ${readErrorMessage(error)}`, cause);
  return isSupersededOutputConfigError(error)
    ? Object.assign(wrapped, { code: OUTPUT_ERROR_CODES.superseded })
    : wrapped;
}

/** What the desktop shell says of a page that can no longer be reached. */
const PAGE_IS_GONE = 'The page is gone.';

export function isDisposedRendererFrameError(error: unknown): boolean {
  return readErrorMessage(error).includes(PAGE_IS_GONE);
}

/** The error of an output whose page can show pictures, but whose browser gives none of them out. */
export const PROGRAM_PICTURES_REFUSED = 'The browser gives no pictures out.';
