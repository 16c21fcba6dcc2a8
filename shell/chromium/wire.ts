// How values cross between the shell's processes and pages. Read on both sides, so it leans on neither.
import { Packr } from 'msgpackr';

/** An error as it crosses: what callers branch on, and nothing of the place where it happened. */
export interface WireError {
  readonly name: string;
  readonly message: string;
  readonly code?: unknown;
}

export function toWireError(error: unknown): WireError {
  if (!(error instanceof Error)) return { name: 'Error', message: String(error) };
  const { name, message, code } = error as Error & { code?: unknown };
  return code === undefined ? { name, message } : { name, message, code };
}

export function fromWireError({ name, message, code }: WireError): Error {
  const error = new Error(message);
  if (name !== 'Error') Object.defineProperty(error, 'name', { value: name, configurable: true });
  return code === undefined ? error : Object.assign(error, { code });
}

// Copied on reading: a typed array that shared the message's memory could not be transferred on.
const packr = new Packr({ structuredClone: true, moreTypes: true, copyBuffers: true });

export function encodeMessage(value: unknown): Uint8Array<ArrayBuffer> {
  // The codec reuses its own buffer, and sockets send later than they are asked to.
  return new Uint8Array(packr.pack(value));
}

export function decodeMessage(bytes: ArrayBufferLike | ArrayBufferView): unknown {
  // A plain view: from Node's own buffer class, typed arrays would come out as that class.
  const view = ArrayBuffer.isView(bytes)
    ? new Uint8Array(bytes.buffer, bytes.byteOffset, bytes.byteLength)
    : new Uint8Array(bytes);
  return packr.unpack(view);
}
