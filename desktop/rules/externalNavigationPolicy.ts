import type { CancelableEvent, Page } from '#shell';
import {
  DEFAULT_ALLOWED_EXTERNAL_NAVIGATION_ORIGINS,
  type ExternalUrlDecision,
  normalizeAllowedOrigin,
  parseUrl,
  resolveAllowedExternalUrl,
} from './allowedExternalUrl';

type NavigatingPage = Pick<Page, 'setWindowOpenHandler' | 'on' | 'off'>;

/**
 * Keeps every page on its own entry and in its own window. What a link wants to show of the outside world opens in
 * the system's browser, if it leads to an address that may be opened.
 */
export interface ExternalNavigationPolicy {
  /** Opens an allowed address outside; the decision says whether it did, and why not. */
  openAllowedExternalUrl(address: unknown): Promise<ExternalUrlDecision>;
  /** Attaches the rules to a page, once however often it is called. Returns what detaches them. */
  installWebContents(page: NavigatingPage): () => void;
}

interface ExternalNavigationPolicyOptions {
  readonly allowedExternalOrigins?: readonly string[];
  /** The page entries, between which pages may move. */
  readonly allowedInternalUrls?: readonly string[];
  readonly openExternal?: (address: string) => Promise<void>;
}

export function createExternalNavigationPolicy({
  allowedExternalOrigins = DEFAULT_ALLOWED_EXTERNAL_NAVIGATION_ORIGINS,
  allowedInternalUrls = [],
  openExternal,
}: ExternalNavigationPolicyOptions): ExternalNavigationPolicy {
  const externalOrigins = new Set(
    allowedExternalOrigins.map(normalizeAllowedOrigin).filter((origin) => origin !== null),
  );
  const internalTargets = new Set(
    allowedInternalUrls.map(internalTarget).filter((target) => target !== null),
  );
  const installed = new WeakMap<NavigatingPage, () => void>();

  async function openAllowedExternalUrl(address: unknown): Promise<ExternalUrlDecision> {
    const decision = resolveAllowedExternalUrl(address, externalOrigins);
    if (!decision.ok) return decision;
    if (!openExternal) return { ok: false, reason: 'open-external-unavailable', url: decision.url };
    await openExternal(decision.url);
    return decision;
  }

  const openQuietly = (address: string) => {
    openAllowedExternalUrl(address).catch(() => {});
  };

  function judgeNavigation(event: CancelableEvent, address: string) {
    const target = internalTarget(address);
    if (target !== null && internalTargets.has(target)) return;
    event.preventDefault();
    openQuietly(address);
  }

  return {
    openAllowedExternalUrl,
    installWebContents(page) {
      const known = installed.get(page);
      if (known) return known;
      page.setWindowOpenHandler(openQuietly);
      page.on('will-navigate', judgeNavigation);
      const detach = () => {
        if (!installed.delete(page)) return;
        page.setWindowOpenHandler(null);
        page.off('will-navigate', judgeNavigation);
      };
      installed.set(page, detach);
      return detach;
    },
  };
}

/** What two addresses have in common when a page may move between them: the same file, or the same page server. */
function internalTarget(address: string): string | null {
  const url = parseUrl(address);
  if (url?.protocol === 'file:') return `file://${url.host}${url.pathname}`;
  return url?.protocol === 'http:' || url?.protocol === 'https:' ? url.origin : null;
}
