import { isRecord } from '#engine';
import type { OutputHelperMessage } from '#shared';

// Where the two processes have no message channel, each message is one line of text on a standard stream. Whatever
// else is printed there lacks the prefix and is no message.

export const OUTPUT_HELPER_STDIO_PREFIX = '@@tessel-output-helper@@';
const OUTPUT_HELPER_TYPED_ARRAY_MARKER = '__tesselOutputHelperTypedArray';

/** The typed arrays that keep their kind on the way. */
const OUTPUT_HELPER_TYPED_ARRAY_CONSTRUCTORS = Object.freeze({
  Float32Array,
  Float64Array,
  Int8Array,
  Uint8Array,
  Uint8ClampedArray,
  Int16Array,
  Uint16Array,
  Int32Array,
  Uint32Array,
});
type TypedArrayKind = keyof typeof OUTPUT_HELPER_TYPED_ARRAY_CONSTRUCTORS;

const isCarriedKind = (kind: unknown): kind is TypedArrayKind =>
  typeof kind === 'string' && Object.hasOwn(OUTPUT_HELPER_TYPED_ARRAY_CONSTRUCTORS, kind);

/** Replaces typed arrays for `JSON.stringify`. */
function serializeOutputHelperValue(this: unknown, key: string, value: unknown): unknown {
  // Node's own byte arrays have turned themselves into lists by now; the record still holds them as they were.
  const original = (this as Record<string, unknown>)[key];
  if (!ArrayBuffer.isView(original)) return value;
  const kind = (original as Uint8Array)[Symbol.toStringTag];
  if (!isCarriedKind(kind)) return value;
  const bytes = Buffer.from(original.buffer, original.byteOffset, original.byteLength).toString('base64');
  return { [OUTPUT_HELPER_TYPED_ARRAY_MARKER]: kind, bytes };
}

/** Brings typed arrays back for `JSON.parse`. */
function deserializeOutputHelperValue(_key: string, value: unknown): unknown {
  const kind = isRecord(value) ? value[OUTPUT_HELPER_TYPED_ARRAY_MARKER] : null;
  if (!isCarriedKind(kind)) return value;
  const { bytes: text } = value as { bytes?: unknown };
  if (typeof text !== 'string') throw new TypeError('Invalid helper typed bytes');
  const TypedArray = OUTPUT_HELPER_TYPED_ARRAY_CONSTRUCTORS[kind];
  const bytes = Buffer.from(text, 'base64');
  // The decoder leaves out what it can't read.
  if (text.length % 4 !== 0 || bytes.length !== Buffer.byteLength(text, 'base64'))
    throw new TypeError('Malformed helper typed bytes');
  if (bytes.length % TypedArray.BYTES_PER_ELEMENT !== 0) throw new TypeError('Misaligned helper typed bytes');
  // A copy: small buffers are cut out of a larger one, at places where wide elements can't begin.
  return new TypedArray(new Uint8Array(bytes).buffer);
}

export function serializeOutputHelperStdioMessage(message: OutputHelperMessage): string {
  return `${OUTPUT_HELPER_STDIO_PREFIX}${JSON.stringify(message, serializeOutputHelperValue)}\n`;
}

/** Null for every line that isn't a whole message. */
export function parseOutputHelperStdioLine(line: string): OutputHelperMessage | null {
  if (!line.startsWith(OUTPUT_HELPER_STDIO_PREFIX)) return null;
  try {
    return JSON.parse(line.slice(OUTPUT_HELPER_STDIO_PREFIX.length), deserializeOutputHelperValue);
  } catch {
    return null;
  }
}

/**
 * Takes the text of one stream as it comes, in pieces cut anywhere, and hands on the messages in it. `onOther` hears
 * the lines that have nothing of a message, each with its end.
 */
export function createHelperLineReader(
  onMessage: (message: OutputHelperMessage) => void,
  onOther?: (line: string) => void,
): (text: string) => void {
  let unfinished = '';
  return (text) => {
    const lines = text.split('\n');
    lines[0] = unfinished + lines[0];
    unfinished = lines.pop() ?? '';
    for (const line of lines) {
      const message = parseOutputHelperStdioLine(line);
      if (message) onMessage(message);
      else if (!line.includes(OUTPUT_HELPER_STDIO_PREFIX)) onOther?.(`${line}\n`);
    }
  };
}
