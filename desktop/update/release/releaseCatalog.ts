import { createFailure } from '../codedFailure';
import {
  DESKTOP_RELEASE_METADATA_ORIGIN,
  DESKTOP_RELEASE_METADATA_PUBLIC_KEYS,
  METADATA_DOCUMENT_MAX_BYTES,
} from '../releaseSettings';
import { type FetchFailures, fetchBytes } from './fetchBytes';
import { canonicalDocumentBytes, deepFreeze, parseMetadataDocument } from './metadataDocument';
import { type CatalogId, catalogFolder, isCatalogId } from './metadataFields';
import { sha256, type TrustedKeys, verifyMetadata } from './metadataSignatures';
import {
  type NativeIndexDocument,
  type NativePageDocument,
  type NativePageReference,
  type NativePageRelease,
  validateNativeIndex,
  validateNativePage,
} from './nativeCatalog';
import type { DesktopUpdateQualification } from './qualification';
import { CLOCK_SKEW_MS, type DesktopUpdateTrustStore } from './trustStore';

export interface CatalogRelease extends Omit<NativePageRelease, 'releaseDate'> {
  readonly publishedAt: string;
}

/** What the maker's word on a catalog covers, and for how long. */
interface CatalogAuthorization {
  readonly catalogId: CatalogId;
  readonly revision: number;
  readonly unsignedPayloadSha256: string;
  readonly issuedAt: string;
  readonly expiresAt: string;
  readonly verifiedAt: string;
  readonly disabledNativeTargetIds: readonly string[];
}

export interface VerifiedReleaseCatalog {
  readonly catalogId: CatalogId;
  readonly releases: readonly CatalogRelease[];
  readonly authorization: CatalogAuthorization;
  readonly validSignerIds: readonly string[];
}

/** Fetches the maker's signed releases, and keeps the last ones that were proved whole. */
export interface DesktopUpdateCatalog {
  getCached(): VerifiedReleaseCatalog | null;
  check(options?: { readonly signal?: AbortSignal }): Promise<VerifiedReleaseCatalog>;
}

interface ReleaseCatalogOptions {
  readonly catalogId: CatalogId;
  readonly trustStore: DesktopUpdateTrustStore;
  readonly requestFetch?: typeof fetch;
  readonly trustedKeys?: TrustedKeys;
  now?(): number;
  readonly timeoutMs?: number;
  readonly qualification?: DesktopUpdateQualification | null;
}

const MAX_CATALOG_BYTES = 16_777_216;
const DEFAULT_TIMEOUT_MS = 8000;

const FETCH_FAILURES: FetchFailures = {
  cancelled: 'release-metadata-cancelled',
  timedOut: 'release-metadata-timeout',
  unreachable: 'release-metadata-fetch-failed',
  refused: 'release-metadata-fetch-failed',
  tooLarge: 'release-metadata-too-large',
  wrongSize: 'release-catalog-page-mismatch',
};

/** A deadline that every request can keep. */
export const isBoundedDeadline = (ms: number) => Number.isSafeInteger(ms) && ms >= 1 && ms <= 60_000;

function toCatalogRelease({ releaseDate, ...release }: NativePageRelease): CatalogRelease {
  return { ...release, publishedAt: releaseDate };
}

export function createDesktopUpdateCatalog({
  catalogId,
  trustStore,
  requestFetch = fetch,
  trustedKeys: givenKeys = DESKTOP_RELEASE_METADATA_PUBLIC_KEYS,
  now = Date.now,
  timeoutMs = DEFAULT_TIMEOUT_MS,
  qualification = null,
}: ReleaseCatalogOptions): DesktopUpdateCatalog {
  if (!isCatalogId(catalogId)) throw new TypeError('Native metadata requires a supported catalog identity.');
  if (!isBoundedDeadline(timeoutMs))
    throw new TypeError('Native metadata requires a bounded verifier and trust store.');
  const trustedKeys = { ...givenKeys };
  const indexUrl =
    qualification?.indexUrl ?? `${DESKTOP_RELEASE_METADATA_ORIGIN}${catalogFolder(catalogId)}index.json`;
  let cached: VerifiedReleaseCatalog | null = null;

  const fetchDocument = (address: string, signal?: AbortSignal, expectedSize?: number) =>
    fetchBytes(address, {
      requestFetch,
      signal,
      timeoutMs,
      expectedSize,
      maxBytes: METADATA_DOCUMENT_MAX_BYTES,
      failures: FETCH_FAILURES,
    });

  /** Each wait may have outlasted the index, or whoever asked. */
  function requireCurrent(index: NativeIndexDocument, signal?: AbortSignal) {
    if (signal?.aborted) throw createFailure('release-metadata-cancelled');
    const time = now();
    if (!Number.isFinite(time)) throw createFailure('release-trust-clock-rollback');
    if (time >= Date.parse(index.expiresAt)) throw createFailure('release-index-expired');
    if (time < Date.parse(index.issuedAt) - CLOCK_SKEW_MS)
      throw createFailure('release-index-issued-in-future');
  }

  async function fetchPage(reference: NativePageReference, signal?: AbortSignal) {
    const bytes = await fetchDocument(reference.url, signal, reference.size);
    const requireDigest = (content: Uint8Array) => {
      if (sha256(content) !== reference.sha256) throw createFailure('release-catalog-page-mismatch');
    };
    requireDigest(bytes);
    const page = validateNativePage(parseMetadataDocument(bytes), { catalogId });
    const proof = verifyMetadata(page, trustedKeys);
    // A page has one form only, so that nothing is hidden in how it is written.
    requireDigest(canonicalDocumentBytes(proof.document));
    return { page: proof.document as unknown as NativePageDocument, signerIds: proof.validSignerIds };
  }

  return {
    getCached: () => cached,
    async check({ signal } = {}) {
      if (Object.keys(trustedKeys).length === 0) throw createFailure('release-metadata-unconfigured');
      if (signal?.aborted) throw createFailure('release-metadata-cancelled');
      await trustStore.load();

      const bytes = await fetchDocument(indexUrl, signal);
      const proof = verifyMetadata(
        validateNativeIndex(parseMetadataDocument(bytes), {
          catalogId,
          qualificationSession: qualification?.session ?? null,
        }),
        trustedKeys,
      );
      const index = proof.document as unknown as NativeIndexDocument;
      requireCurrent(index, signal);
      if (index.pages.reduce((total, { size }) => total + size, bytes.length) > MAX_CATALOG_BYTES)
        throw createFailure('release-metadata-too-large');

      const signerIds = new Set(proof.validSignerIds);
      const releases = new Map<string, CatalogRelease>();
      for (const reference of index.pages) {
        const { page, signerIds: pageSigners } = await fetchPage(reference, signal);
        for (const id of pageSigners) signerIds.add(id);
        for (const release of page.releases) {
          if (releases.has(release.version)) throw createFailure('release-catalog-ambiguous');
          releases.set(release.version, toCatalogRelease(release));
        }
      }

      requireCurrent(index, signal);
      const { revision, issuedAt, expiresAt, disabledNativeTargetIds } = index;
      const { unsignedPayloadSha256 } = proof;
      await trustStore.commitCatalog(catalogId, {
        revision,
        unsignedPayloadSha256,
        issuedAt,
        disabledNativeTargetIds,
      });
      requireCurrent(index, signal);
      cached = deepFreeze({
        catalogId,
        releases: [...releases.values()],
        authorization: {
          catalogId,
          revision,
          unsignedPayloadSha256,
          issuedAt,
          expiresAt,
          verifiedAt: new Date(now()).toISOString(),
          disabledNativeTargetIds,
        },
        validSignerIds: [...signerIds].sort(),
      });
      return cached;
    },
  };
}
