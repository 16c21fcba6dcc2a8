import { STORAGE_NAME } from '#identity';
import type { AppliedRequestIds, AuthoritativeCommandDomain } from '#shared';

export const REQUEST_ID_BLOCK_SIZE = 2 ** 20;
export const REQUEST_ID_UPPER_BOUND_STORAGE_KEY = `${STORAGE_NAME}:authoritative-request-id-upper-bound`;

export type RequestIdStorage = Pick<Storage, 'getItem' | 'setItem'>;

/**
 * Numbers the commands of each domain. The stage applies only what is newer than all it has applied, so a number is
 * never given twice, whatever page or process has ended since: whole blocks are written down before their first use.
 */
interface AuthoritativeRequestIds {
  /** Fails rather than risk a number that was given before. */
  allocate(domain: AuthoritativeCommandDomain, applied: AppliedRequestIds): number;
  /** Later numbers of this domain are higher. */
  markSent(domain: AuthoritativeCommandDomain, requestId: number): void;
  reset(): void;
}

export function createAuthoritativeRequestIds(
  readStorage: () => RequestIdStorage | null,
): AuthoritativeRequestIds {
  const lastSent = new Map<AuthoritativeCommandDomain, number>();
  let block: { readonly first: number; readonly last: number } | null = null;

  function reserveBlock(applied: AppliedRequestIds) {
    const storage = readStorage();
    if (!storage) throw new Error('Persistent request-ID storage is unavailable');
    const stored = storage.getItem(REQUEST_ID_UPPER_BOUND_STORAGE_KEY);
    if (stored !== null && !/^\d+$/.test(stored))
      throw new Error('Invalid persistent request-ID upper bound');
    const base = Math.max(Number(stored ?? 0), ...Object.values(applied));
    const last = base + REQUEST_ID_BLOCK_SIZE;
    if (!Number.isSafeInteger(last)) throw new RangeError('Authoritative request-ID range exhausted');
    storage.setItem(REQUEST_ID_UPPER_BOUND_STORAGE_KEY, String(last));
    return { first: base + 1, last };
  }

  return {
    allocate(domain, applied) {
      const next = Math.max(lastSent.get(domain) ?? 0, applied[domain]) + 1;
      if (!block || next > block.last) block = reserveBlock(applied);
      return Math.max(next, block.first);
    },
    markSent(domain, requestId) {
      lastSent.set(domain, requestId);
    },
    reset() {
      lastSent.clear();
      block = null;
    },
  };
}
