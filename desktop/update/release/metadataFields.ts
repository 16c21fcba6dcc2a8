import { isPlainRecord, requireValue } from './metadataDocument';

// The rules for single fields of release metadata. Each refuses the whole document with its reason.

export const digestPattern = /^[0-9a-f]{64}$/;
export const targetIdPattern = /^sha256-[0-9a-f]{64}$/;
export const buildIdPattern = /^[1-9]\d*\.[1-9]\d*$/;
export const sessionPattern = /^[0-9a-f]{32}$/;

/** Where releases are made for. */
export const supportedTargets = ['macos/arm64', 'windows/x64', 'linux/x64'] as const;

/** One catalog: a channel, and whom its releases are made for. */
export type CatalogId = `${'stable' | 'beta'}/${(typeof supportedTargets)[number]}`;
const CATALOG_ID = new RegExp(`^(stable|beta)/(${supportedTargets.join('|')})$`);

export const isCatalogId = (value: unknown): value is CatalogId => matches(CATALOG_ID, value);

/** Where a catalog lies on its server: its index, and the pages that it names. */
export const catalogFolder = (id: CatalogId): string => `/desktop/${id.replace('/', '/catalogs/')}/native/`;

/** A version as SemVer 2.0.0 writes it. */
const VERSION =
  /^(0|[1-9]\d*)\.(0|[1-9]\d*)\.(0|[1-9]\d*)(?:-([0-9A-Za-z-]+(?:\.[0-9A-Za-z-]+)*))?(?:\+[0-9A-Za-z-]+(?:\.[0-9A-Za-z-]+)*)?$/;

export function matches(pattern: RegExp, value: unknown): value is string {
  return typeof value === 'string' && pattern.test(value);
}

/** A record with exactly these members, optional ones aside. */
export function objectFields<Required extends string, Optional extends string = never>(
  value: unknown,
  required: readonly Required[],
  optional: readonly Optional[] = [],
): Record<Required, unknown> & Partial<Record<Optional, unknown>> {
  requireValue(isPlainRecord(value), 'expected schema object');
  const known: readonly string[] = [...required, ...optional];
  requireValue(
    required.every((name) => Object.hasOwn(value, name)) &&
      Object.keys(value).every((name) => known.includes(name)),
    'missing or unknown schema field',
  );
  return value as Record<Required, unknown> & Partial<Record<Optional, unknown>>;
}

export function catalog(value: unknown, expected?: CatalogId): CatalogId {
  requireValue(typeof value === 'string', 'missing catalog ID');
  requireValue(isCatalogId(value), 'unsupported catalog ID');
  requireValue(expected === undefined || value === expected, 'wrong catalog ID');
  return value;
}

/** An address of the release service in the one form that it can have; gives its path. */
export function url(value: unknown, origin: string): string {
  const address = typeof value === 'string' && value.length <= 2048 && URL.canParse(value) && new URL(value);
  requireValue(address, 'invalid URL');
  requireValue(
    address.protocol === 'https:' &&
      address.origin === origin &&
      `${address.origin}${address.pathname}` === value &&
      /^[\w.+/-]+$/.test(address.pathname),
    'untrusted or noncanonical URL',
  );
  return address.pathname;
}

export function version(value: unknown): string {
  const parts = typeof value === 'string' && value.length <= 128 && VERSION.exec(value);
  requireValue(parts, 'invalid version');
  const [whole, major, minor, patch, pre = ''] = parts;
  requireValue([major, minor, patch].map(Number).every(Number.isSafeInteger), 'unsafe version component');
  requireValue(!pre.split('.').some((part) => /^0\d+$/.test(part)), 'noncanonical prerelease');
  return whole;
}

/** Gives the time in milliseconds. */
export function iso(value: unknown): number {
  const time = typeof value === 'string' && value.length === 24 ? Date.parse(value) : Number.NaN;
  requireValue(
    !Number.isNaN(time) && new Date(time).toISOString() === value,
    'invalid canonical ISO timestamp',
  );
  return time;
}

export function size(value: unknown): asserts value is number {
  requireValue(Number.isSafeInteger(value) && (value as number) >= 1, 'invalid byte size');
}

export function unique(values: readonly unknown[], label: string): void {
  requireValue(new Set(values).size === values.length, `duplicate ${label}`);
}
