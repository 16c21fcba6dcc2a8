// How values cross between the shell's processes and pages. Read on both sides, so it leans on neither.
import { Packr } from 'msgpackr/pack';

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

type Path = (string | number)[];

/** The codec writes −0 as 0, so its places travel behind the value. */
function findNegativeZeros(
  value: unknown,
  found: Path[] = [],
  path: Path = [],
  seen = new Set<object>(),
): Path[] {
  if (typeof value === 'number') {
    if (Object.is(value, -0)) found.push([...path]);
  } else if (typeof value === 'object' && value !== null && !ArrayBuffer.isView(value) && !seen.has(value)) {
    seen.add(value);
    const keys = Array.isArray(value) ? value.keys() : Object.keys(value);
    for (const key of keys) {
      path.push(key);
      findNegativeZeros((value as Record<string | number, unknown>)[key], found, path, seen);
      path.pop();
    }
  }
  return found;
}

function restoreNegativeZeros(value: unknown, paths: readonly Path[]): unknown {
  const root = { value };
  for (const path of paths) {
    let holder = root as Record<string | number, unknown>;
    let key: string | number = 'value';
    for (const next of path) {
      holder = holder[key] as typeof holder;
      key = next;
    }
    holder[key] = -0;
  }
  return root.value;
}

export function encodeMessage(value: unknown): Uint8Array<ArrayBuffer> {
  // The codec reuses its own buffer, and sockets send later than they are asked to.
  const bytes = new Uint8Array(packr.pack(value));
  const zeros = findNegativeZeros(value);
  if (zeros.length === 0) return bytes;
  const places = packr.pack(zeros);
  const both = new Uint8Array(bytes.length + places.length);
  both.set(bytes);
  both.set(places, bytes.length);
  return both;
}

export function decodeMessage(bytes: ArrayBufferLike | ArrayBufferView): unknown {
  // A plain view: from Node's own buffer class, typed arrays would come out as that class.
  const view = ArrayBuffer.isView(bytes)
    ? new Uint8Array(bytes.buffer, bytes.byteOffset, bytes.byteLength)
    : new Uint8Array(bytes);
  const [value, zeros] = packr.unpackMultiple(view) as [unknown, Path[]?];
  return zeros ? restoreNegativeZeros(value, zeros) : value;
}
