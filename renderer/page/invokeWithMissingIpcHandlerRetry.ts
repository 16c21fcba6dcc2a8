import { readErrorMessage } from '#engine';

const MISSING_IPC_HANDLER_RETRY_DELAYS_MS = [80, 160, 320, 640, 1000];

/** Asks the main process again while nobody there answers yet; any other failure stands at once. */
export async function invokeWithMissingIpcHandlerRetry<Result>(
  operation: () => Result | Promise<Result>,
  { retryDelaysMs = MISSING_IPC_HANDLER_RETRY_DELAYS_MS }: { retryDelaysMs?: readonly number[] } = {},
): Promise<Result> {
  for (let attempt = 0; ; attempt += 1) {
    try {
      return await operation();
    } catch (error) {
      const delayMs = retryDelaysMs[attempt];
      if (delayMs === undefined || !readErrorMessage(error).includes('No handler registered for'))
        throw error;
      await new Promise((resolve) => setTimeout(resolve, delayMs));
    }
  }
}
