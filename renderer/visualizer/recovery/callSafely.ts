/** Tells a reporter of a failure; one that fails itself makes nothing worse. */
export function callSafely<Failure, Context>(
  callback: ((error: Failure, context: Context) => void) | null | undefined,
  error: Failure,
  context: Context,
): void {
  try {
    callback?.(error, context);
  } catch (reporterError) {
    console.warn('[Tessel] A failure could not be reported', reporterError);
  }
}
