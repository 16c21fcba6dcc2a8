import { isRecord } from '#engine';
import type { FrameSize } from './frameSize';

// Readers of single fields that another process reported. What is malformed reads like what is missing.

export function normalizeStatusText(value: unknown): string | null {
  return typeof value === 'string' && value !== '' ? value : null;
}

export function readFlag(value: unknown): boolean {
  return value === true;
}

export function readFiniteNumber(value: unknown): number | null {
  return Number.isFinite(value) ? (value as number) : null;
}

export function readCount(value: unknown): number | null {
  return Number.isSafeInteger(value) && (value as number) >= 0 ? (value as number) : null;
}

/** A duration, a rate or a time: never negative. */
export function readMeasure(value: unknown): number | null {
  return Number.isFinite(value) && (value as number) >= 0 ? (value as number) : null;
}

export function readRecord(value: unknown): Readonly<Record<string, unknown>> | null {
  return isRecord(value) ? value : null;
}

/** How often each reason was given. */
export function readReasonCounts(value: unknown): Readonly<Record<string, number>> {
  const counts = Object.entries(readRecord(value) ?? {}).filter(([, count]) => readCount(count));
  return Object.fromEntries(counts) as Record<string, number>;
}

export function normalizeStatusFrameSize(value: unknown): FrameSize | null {
  const width = readCount(readRecord(value)?.width);
  const height = readCount(readRecord(value)?.height);
  return width && height ? { width, height } : null;
}

type FieldReaders = Readonly<Record<string, (value: unknown) => unknown>>;
export type ReadFields<Readers extends FieldReaders> = {
  readonly [Field in keyof Readers]: ReturnType<Readers[Field]>;
};

/** Keeps the fields of a table, each as its reader gives it, and drops every other one. */
export function readFields<Readers extends FieldReaders>(
  readers: Readers,
  value: unknown,
): ReadFields<Readers> | null {
  const given = readRecord(value);
  if (!given) return null;
  const fields = Object.entries(readers).map(([field, read]) => [field, read(given[field])]);
  return Object.fromEntries(fields) as ReadFields<Readers>;
}
