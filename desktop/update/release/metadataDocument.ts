import { isRecord } from '#engine';
import { createFailure } from '../codedFailure';
import { METADATA_DOCUMENT_MAX_BYTES } from '../releaseSettings';

export type JsonValue =
  null | boolean | number | string | readonly JsonValue[] | { readonly [name: string]: JsonValue };

const MAX_DEPTH = 64;
const LITERAL = /null|true|false|-?(?:0|[1-9]\d*)(?:\.\d+)?(?:[eE][+-]?\d+)?/y;

const refusal = (reason: string) =>
  createFailure('release-metadata-invalid', `Invalid release metadata: ${reason}`);

/** Every rule about release metadata ends here: the document is refused as a whole. */
export function requireValue(holds: unknown, reason: string): asserts holds {
  if (!holds) throw refusal(reason);
}

const hasNoLoneSurrogate = (text: string) => !/\p{Surrogate}/u.test(text);

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw refusal('invalid JSON syntax');
  }
}

/** Finds what a standard parser would silently accept: names given twice, and depths without end. */
function scanDocument(text: string): void {
  let at = 0;

  function skipBlanks() {
    while (at < text.length && ' \t\n\r'.includes(text[at]!)) at++;
  }

  function readString() {
    requireValue(text[at] === '"', 'expected JSON string');
    const start = at++;
    while (at < text.length && text[at] !== '"') at += text[at] === '\\' ? 2 : 1;
    requireValue(at < text.length, 'unterminated JSON string');
    return parseJson(text.slice(start, ++at)) as string;
  }

  function scanMembers(end: string, scanMember: () => void) {
    at++;
    skipBlanks();
    if (text[at] === end) {
      at++;
      return;
    }
    for (;;) {
      requireValue(at < text.length, 'unterminated JSON container');
      scanMember();
      skipBlanks();
      const separator = text[at];
      requireValue(separator === end || separator === ',', 'expected JSON separator');
      at++;
      if (separator === end) return;
      skipBlanks();
    }
  }

  function scanValue(depth: number) {
    requireValue(depth <= MAX_DEPTH, 'JSON nesting limit exceeded');
    if (text[at] === '"') readString();
    else if (text[at] === '[') scanMembers(']', () => scanValue(depth + 1));
    else if (text[at] === '{') {
      const names = new Set<string>();
      scanMembers('}', () => {
        const name = readString();
        requireValue(!names.has(name), 'duplicate JSON object key');
        names.add(name);
        skipBlanks();
        requireValue(text[at] === ':', 'expected JSON colon');
        at++;
        skipBlanks();
        scanValue(depth + 1);
      });
    } else {
      LITERAL.lastIndex = at;
      requireValue(LITERAL.test(text), 'invalid JSON value');
      at = LITERAL.lastIndex;
    }
  }

  skipBlanks();
  scanValue(0);
  skipBlanks();
  requireValue(at === text.length, 'trailing JSON input');
}

/** Reads a document more strictly than a standard parser, so that nobody can read something else into it. */
export function parseMetadataDocument(
  input: unknown,
  { maxBytes = METADATA_DOCUMENT_MAX_BYTES }: { readonly maxBytes?: number } = {},
): JsonValue {
  requireValue(Number.isSafeInteger(maxBytes) && maxBytes > 0, 'invalid byte limit');
  requireValue(typeof input === 'string' || input instanceof Uint8Array, 'expected JSON wire bytes');
  if (typeof input === 'string') requireValue(hasNoLoneSurrogate(input), 'unpaired Unicode surrogate');
  const bytes = typeof input === 'string' ? new TextEncoder().encode(input) : input;
  requireValue(bytes.length > 0 && bytes.length <= maxBytes, 'JSON byte limit exceeded');
  let text: string;
  try {
    text = new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    throw refusal('invalid UTF-8');
  }
  scanDocument(text);
  const value = parseJson(text);
  assertJsonData(value);
  return value;
}

/** Refuses what a document can't hold, such as a value that is computed anew each time it is read. */
export function assertJsonData(value: unknown): asserts value is JsonValue {
  const containers = new Set<object>();

  function check(part: unknown, depth: number) {
    requireValue(depth <= MAX_DEPTH, 'JSON nesting limit exceeded');
    if (part === null || typeof part === 'boolean') return;
    if (typeof part === 'string') return requireValue(hasNoLoneSurrogate(part), 'unpaired Unicode surrogate');
    if (typeof part === 'number') return requireValue(Number.isFinite(part), 'nonfinite number');
    const isList = Array.isArray(part);
    requireValue(isList || isPlainRecord(part), 'expected plain JSON data');
    requireValue(!containers.has(part), 'cyclic JSON data');
    containers.add(part);
    const names = Reflect.ownKeys(part).filter((name) => !isList || name !== 'length');
    if (isList) {
      requireValue(names.length === part.length, 'sparse or extended JSON array');
      requireValue(
        names.every((name, index) => name === String(index)),
        'sparse JSON array',
      );
    }
    for (const name of names) {
      requireValue(typeof name === 'string', 'symbol JSON property');
      requireValue(hasNoLoneSurrogate(name), 'unpaired Unicode surrogate');
      const member = Object.getOwnPropertyDescriptor(part, name)!;
      requireValue(member.enumerable && 'value' in member, 'expected enumerable JSON data property');
      check(member.value, depth + 1);
    }
    containers.delete(part);
  }
  check(value, 0);
}

export function isPlainRecord(value: unknown): value is Record<string, unknown> {
  return isRecord(value) && [Object.prototype, null].includes(Object.getPrototypeOf(value));
}

/** The one way to write down a value (RFC 8785): equal documents give equal bytes. */
export function canonicalDocumentBytes(value: unknown): Buffer {
  assertJsonData(value);
  return Buffer.from(serialise(value));
}

function serialise(value: JsonValue): string {
  if (typeof value !== 'object' || value === null) return JSON.stringify(value);
  if (Array.isArray(value)) return `[${value.map(serialise).join()}]`;
  const members = value as { readonly [name: string]: JsonValue };
  const names = Object.keys(members).sort();
  return `{${names.map((name) => `${JSON.stringify(name)}:${serialise(members[name]!)}`).join()}}`;
}

/** Freezes a value with all that it holds. */
export function deepFreeze<Value>(value: Value): Value {
  if (typeof value === 'object' && value !== null && !Object.isFrozen(value)) {
    Object.freeze(value);
    Object.values(value).forEach(deepFreeze);
  }
  return value;
}
