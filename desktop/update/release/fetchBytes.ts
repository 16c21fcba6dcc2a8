import { createFailure } from '../codedFailure';

/** How each way to fail is called; a length that is wrong may have a name of its own. */
export interface FetchFailures {
  readonly cancelled: string;
  readonly timedOut: string;
  readonly unreachable: string;
  /** An answer that isn't the document itself, such as a redirect. */
  readonly refused: string;
  readonly tooLarge: string;
  readonly wrongSize: string;
}

interface FetchBytesOptions {
  readonly requestFetch: typeof fetch;
  readonly signal?: AbortSignal | undefined;
  readonly timeoutMs: number;
  readonly maxBytes: number;
  /** The only length that is accepted. */
  readonly expectedSize?: number | undefined;
  readonly failures: FetchFailures;
}

/** Fetches one document of release metadata, from where it was asked for and nowhere else, and never more than fits. */
export async function fetchBytes(address: string, options: FetchBytesOptions): Promise<Buffer> {
  const { requestFetch, signal, timeoutMs, maxBytes, expectedSize, failures } = options;
  if (signal?.aborted) throw createFailure(failures.cancelled);
  const request = new AbortController();
  let body: ReadableStream<Uint8Array> | null = null;
  const cancel = () => request.abort(createFailure(failures.cancelled));
  signal?.addEventListener('abort', cancel);
  const timer = setTimeout(() => request.abort(createFailure(failures.timedOut)), timeoutMs);
  // A network that hangs may not hear of it: whoever waits is answered at once.
  const aborted = new Promise<never>((_, reject) => {
    request.signal.addEventListener('abort', () => reject(request.signal.reason));
  });

  function requireSize(length: number, isWhole: boolean) {
    if (length > maxBytes) throw createFailure(failures.tooLarge);
    if (expectedSize !== undefined && (isWhole ? length !== expectedSize : length > expectedSize))
      throw createFailure(failures.wrongSize);
  }

  async function read() {
    const response = await requestFetch(address, {
      // Lengths are compared, so the body has to come as it is.
      headers: { accept: 'application/json', 'accept-encoding': 'identity', 'cache-control': 'no-cache' },
      redirect: 'error',
      signal: request.signal,
    });
    body = response.body;
    request.signal.throwIfAborted();
    const declared = response.headers.get('content-length');
    if (
      response.status !== 200 ||
      response.redirected ||
      (response.url && response.url !== address) ||
      !body ||
      (declared !== null && !(/^\d+$/.test(declared) && Number.isSafeInteger(Number(declared))))
    )
      throw createFailure(failures.refused);
    if (declared !== null) requireSize(Number(declared), true);

    const chunks: Uint8Array[] = [];
    let length = 0;
    const reader = body.getReader();
    try {
      for (;;) {
        const { done, value } = await reader.read();
        request.signal.throwIfAborted();
        if (done) break;
        length += value.length;
        requireSize(length, false);
        chunks.push(value);
      }
    } finally {
      reader.releaseLock();
    }
    requireSize(length, true);
    return Buffer.concat(chunks);
  }

  try {
    return await Promise.race([read(), aborted]);
  } catch (error) {
    if (request.signal.aborted) throw request.signal.reason;
    throw Object.values(failures).includes((error as { code?: string }).code ?? '')
      ? error
      : createFailure(failures.unreachable);
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', cancel);
    aborted.catch(() => {});
    request.abort();
    (body as ReadableStream | null)?.cancel().catch(() => {});
  }
}
