import { isRecord } from '#engine';
import { createCaptureError } from './captureFailure';

// How the main process and the output helper write what they tell each other about captures: as text, on a line that
// carries nothing but JSON.

const MAX_LENGTH = 2 ** 20;
const UINT64_KEY = '$audioUint64';
const UINT64_DIGITS = /^(?:0|[1-9]\d{0,19})$/;
const HIGHEST_UINT64 = 2n ** 64n - 1n;

export function encodeAudioCaptureControl(value: unknown): string {
  const text = JSON.stringify(value, (_key, entry: unknown) =>
    typeof entry === 'bigint' ? { [UINT64_KEY]: String(entry) } : entry,
  );
  if (text.length > MAX_LENGTH) throw createCaptureError('capture-control-too-large');
  return text;
}

function reviveUint64(_key: string, entry: unknown): unknown {
  if (typeof entry !== 'object' || entry === null || !Object.hasOwn(entry, UINT64_KEY)) return entry;
  const digits = (entry as Record<string, unknown>)[UINT64_KEY];
  const isWhole =
    Object.keys(entry).length === 1 &&
    typeof digits === 'string' &&
    UINT64_DIGITS.test(digits) &&
    BigInt(digits) <= HIGHEST_UINT64;
  if (!isWhole) throw createCaptureError('invalid-capture-counter');
  return BigInt(digits);
}

export function decodeAudioCaptureControl(text: unknown): unknown {
  if (typeof text !== 'string' || text.length > MAX_LENGTH)
    throw createCaptureError('invalid-capture-control');
  return JSON.parse(text, reviveUint64);
}

/** A message that nobody waits for. One that can't be read is dropped, since there is nobody to tell. */
export function readAudioCaptureMessage(text: unknown): Readonly<Record<string, unknown>> {
  try {
    const message = decodeAudioCaptureControl(text);
    return isRecord(message) ? message : {};
  } catch {
    return {};
  }
}

/** What the main process asks of the utility that a helper holds for it. */
export type CaptureUtilityCommand = { readonly instanceId: string; readonly leaseId: string } & (
  | { readonly type: 'spawn' | 'kill' }
  | {
      readonly type: 'post';
      readonly message: { readonly leaseId?: unknown; readonly type?: unknown };
      readonly token?: string;
    }
  | { readonly type: 'close-port'; readonly token: string }
);

/** What that utility does and says. */
export type CaptureUtilityEvent = { readonly instanceId: string; readonly leaseId: string } & (
  | { readonly type: 'spawned'; readonly pid: number }
  | { readonly type: 'message'; readonly message: unknown }
  | { readonly type: 'exit' }
);
