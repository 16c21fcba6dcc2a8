import { isRecord } from '#engine';
import { isSecretLikeKey, sanitizeSupportString } from './redactText';

const MAX_DEPTH_MARKER = '[max-depth]';

/** How deep and how broad a value may be; the rest is left out. */
const VALUE_LIMITS = { depth: 12, items: 80, entries: 160 };
const EVENT_METADATA_LIMITS = { depth: 4, items: 12, entries: 24, textLength: 240 };

/** A copy of plain data that may leave the machine. Everything below a secret key is secret too. */
export function sanitizeSupportValue(value: unknown, key = '', depth = 0): unknown {
  if (depth > VALUE_LIMITS.depth) return MAX_DEPTH_MARKER;
  if (typeof value === 'string') return sanitizeSupportString(value, key);
  if (Array.isArray(value))
    return value.slice(0, VALUE_LIMITS.items).map((item) => sanitizeSupportValue(item, key, depth + 1));
  if (isRecord(value))
    return Object.fromEntries(
      Object.entries(value)
        .slice(0, VALUE_LIMITS.entries)
        .filter(([name]) => name && !/^[$_]/.test(name))
        .map(([name, entry]) => [
          name,
          sanitizeSupportValue(entry, isSecretLikeKey(key) ? key : name, depth + 1),
        ]),
    );
  return readPlainValue(value);
}

/** Null drops the event: nothing is sent that could not be redacted. */
export function sanitizeCrashReportEvent<Event>(event: Event): Event | null {
  try {
    return sanitizeSupportValue(event) as Event;
  } catch {
    return null;
  }
}

/** Cuts what is redacted already to what an event may remember. */
function limitSanitizedSupportValue(value: unknown, depth = 0): unknown {
  const limits = EVENT_METADATA_LIMITS;
  if (depth > limits.depth) return MAX_DEPTH_MARKER;
  if (typeof value === 'string')
    return value.length > limits.textLength ? `${value.slice(0, limits.textLength)}...` : value;
  if (Array.isArray(value))
    return value.slice(0, limits.items).map((item) => limitSanitizedSupportValue(item, depth + 1));
  if (isRecord(value))
    return Object.fromEntries(
      Object.entries(value)
        .slice(0, limits.entries)
        .map(([name, entry]) => [name, limitSanitizedSupportValue(entry, depth + 1)]),
    );
  return readPlainValue(value);
}

export function sanitizeEventMetadata(metadata: unknown): unknown {
  return limitSanitizedSupportValue(sanitizeSupportValue(metadata));
}

function readPlainValue(value: unknown): number | boolean | null {
  return typeof value === 'boolean' || Number.isFinite(value) ? (value as number | boolean) : null;
}
