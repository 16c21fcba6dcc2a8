/** A failure that the other side tells apart by its code; without a sentence of its own, the code is its message. */
export interface CaptureFailure {
  readonly code: string;
  readonly message: string;
}

export function createCaptureError(code: string, message = code): Error & CaptureFailure {
  return Object.assign(new Error(message), { code });
}

/** What can cross to another process of whatever was thrown. */
export function describeCaptureFailure(error: unknown, defaultCode = 'capture-failed'): CaptureFailure {
  const { code, message } = (error ?? {}) as Partial<CaptureFailure>;
  return {
    code: typeof code === 'string' && code !== '' ? code : defaultCode,
    message: typeof message === 'string' ? message : String(error),
  };
}
