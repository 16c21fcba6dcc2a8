import { LINKS, MAKER_ADDRESSES } from '#shared';

/** Everywhere a link of the interface may lead. */
export const DEFAULT_ALLOWED_EXTERNAL_NAVIGATION_ORIGINS: readonly string[] = [
  ...Object.values(MAKER_ADDRESSES),
  ...Object.values(LINKS).filter((address) => address !== undefined),
];

type ExternalUrlRefusal =
  | 'invalid-url'
  | 'unsupported-scheme'
  | 'embedded-credentials'
  | 'untrusted-origin'
  | 'open-external-unavailable';

/** Whether an address may be opened in the system's browser, in the form in which to open it. */
export type ExternalUrlDecision =
  { ok: true; reason: null; url: string } | { ok: false; reason: ExternalUrlRefusal; url: string | null };

export function parseUrl(value: unknown): URL | null {
  try {
    return typeof value === 'string' ? new URL(value.trim()) : null;
  } catch {
    return null;
  }
}

/** The origin of an HTTPS address, else null. */
export function normalizeAllowedOrigin(address: unknown): string | null {
  const url = parseUrl(address);
  return url?.protocol === 'https:' ? url.origin : null;
}

export function resolveAllowedExternalUrl(
  address: unknown,
  allowedOrigins: ReadonlySet<string>,
): ExternalUrlDecision {
  const refuse = (reason: ExternalUrlRefusal): ExternalUrlDecision => ({ ok: false, reason, url: null });
  const url = parseUrl(address);
  if (!url) return refuse('invalid-url');
  if (url.protocol !== 'https:') return refuse('unsupported-scheme');
  if (url.username || url.password) return refuse('embedded-credentials');
  if (!allowedOrigins.has(url.origin)) return refuse('untrusted-origin');
  return { ok: true, reason: null, url: url.href };
}
