/*
 * Checks the two kinds of catalog document, the index and the pages it refers to, and gives each
 * back under its type once its rules hold. Both validators go from the outer fields to the list
 * entries, then to duplicates, signature form and total size. A page passes each release to
 * `validateRelease`, which hands a native update on to `validateNativeTarget`. Addresses are
 * rebuilt from fields already checked and compared, so catalog, digest, version and location have
 * to agree. Signatures are checked for form here; whether they verify is decided by
 * `verifyMetadata`.
 */
import { DESKTOP_RELEASE_METADATA_ORIGIN, METADATA_DOCUMENT_MAX_BYTES } from '../releaseSettings';
import { assertJsonData, canonicalDocumentBytes, isPlainRecord, requireValue } from './metadataDocument';
import {
  buildIdPattern,
  type CatalogId,
  catalog,
  catalogFolder,
  digestPattern,
  iso,
  matches,
  objectFields,
  sessionPattern,
  size,
  targetIdPattern,
  unique,
  url,
  version,
} from './metadataFields';
import { type MetadataSignature, signatures } from './metadataSignatures';
import { endsWithType, type NativeTargetDescriptor, validateNativeTarget } from './nativeTarget';

/** The newest word on one catalog: its pages, for one day, and the installers that were withdrawn. */
export interface NativeIndexDocument {
  readonly schemaVersion: 1;
  readonly catalogId: CatalogId;
  /**
   * A safe integer, 1 or more.
   */
  readonly revision: number;
  readonly issuedAt: string;
  /**
   * Exactly 24 hours after `issuedAt`; both are UTC timestamps with milliseconds.
   */
  readonly expiresAt: string;
  readonly pages: readonly NativePageReference[];
  readonly disabledNativeTargetIds: readonly string[];
  readonly signatures?: readonly MetadataSignature[];
  /**
   * Present only in an index that is bound to a qualification session.
   */
  readonly qualificationSession?: string;
}

export interface NativePageReference {
  /**
   * Always `sha256-` followed by the `sha256` member, so the two can't disagree.
   */
  readonly pageId: string;
  readonly url: string;
  readonly sha256: string;
  readonly size: number;
}

/** Some releases of one catalog. */
export interface NativePageDocument {
  readonly schemaVersion: 1;
  readonly catalogId: CatalogId;
  readonly releases: readonly NativePageRelease[];
  readonly signatures?: readonly MetadataSignature[];
}

export interface NativePageRelease {
  readonly version: string;
  readonly releaseDate: string;
  readonly releaseNotes: readonly string[];
  readonly artifacts: readonly ManualArtifact[];
  readonly provenance?: ReleaseProvenance;
  /**
   * Needs `provenance` beside it, because the build ID there has to match the one in the feed's
   * address.
   */
  readonly nativeUpdate?: NativeTargetDescriptor;
}

/** An installer that people download and start by hand. */
export interface ManualArtifact {
  readonly platform: string;
  readonly architecture: string;
  readonly type: 'dmg' | 'zip' | 'exe' | 'appimage' | 'deb';
  readonly url: string;
  readonly sha256: string;
}

/** Which source a release was built from, and by which run. */
interface ReleaseProvenance {
  readonly gitSha: string;
  readonly buildId: string;
}

/**
 * Typed as `unknown` so that `includes` takes a value that has not been checked yet.
 */
const MANUAL_TYPES: readonly unknown[] = ['dmg', 'zip', 'exe', 'appimage', 'deb'];
const DAY_MS = 86_400_000;

/**
 * Without `catalogId`, a document of any supported catalog passes. With `requireSignatures` false
 * the signature list may be missing, but one that is there must still be well formed.
 */
interface CatalogRules {
  readonly origin?: string;
  readonly catalogId?: CatalogId;
  readonly requireSignatures?: boolean;
}

/**
 * Measures the canonical form, signatures included, rather than the bytes as they arrived. A
 * document exactly at the limit passes.
 */
function requireDocumentSize(document: unknown) {
  requireValue(
    canonicalDocumentBytes(document).length <= METADATA_DOCUMENT_MAX_BYTES,
    'metadata document byte limit exceeded',
  );
}

export function validateNativeIndex(
  document: unknown,
  {
    origin = DESKTOP_RELEASE_METADATA_ORIGIN,
    catalogId,
    requireSignatures = true,
    qualificationSession = null,
  }: CatalogRules & { readonly qualificationSession?: string | null } = {},
): NativeIndexDocument {
  assertJsonData(document);
  const index = objectFields(
    document,
    ['schemaVersion', 'catalogId', 'revision', 'issuedAt', 'expiresAt', 'pages', 'disabledNativeTargetIds'],
    ['signatures', 'qualificationSession'],
  );
  requireValue(index.schemaVersion === 1, 'unsupported index schema');
  // Works in both directions: without a session the member must be absent, and with one it must be
  // present and equal. An index made for a private session is therefore refused by an ordinary
  // reader, and an ordinary index by a reader that is bound to a session.
  requireValue(
    qualificationSession === null
      ? !Object.hasOwn(index, 'qualificationSession')
      : matches(sessionPattern, qualificationSession) && index.qualificationSession === qualificationSession,
    'wrong catalog qualification session',
  );
  const id = catalog(index.catalogId, catalogId);
  // The integer test comes first, so text such as `"7"` is refused before `Number` could convert
  // it.
  requireValue(
    Number.isSafeInteger(index.revision) && Number(index.revision) >= 1,
    'invalid catalog revision',
  );
  // Compares the two times with each other, not with the clock: their difference has to be
  // 86_400_000 ms, no more and no less.
  requireValue(
    iso(index.expiresAt) - iso(index.issuedAt) === DAY_MS,
    'index expiry must be exactly 24 hours after issuance',
  );

  const { pages, disabledNativeTargetIds: disabled } = index;
  // An empty list is valid and means a catalog without releases. A page, in contrast, must hold at
  // least one.
  requireValue(Array.isArray(pages) && pages.length <= 1024, 'invalid page list');
  for (const reference of pages) {
    const page = objectFields(reference, ['pageId', 'url', 'sha256', 'size']);
    requireValue(
      matches(digestPattern, page.sha256) && page.pageId === `sha256-${page.sha256}`,
      'invalid page address',
    );
    // Also narrows `page.size` to a number, which the comparison below relies on.
    size(page.size);
    requireValue(page.size <= METADATA_DOCUMENT_MAX_BYTES, 'page byte limit exceeded');
    // The address must be the one that follows from catalog and digest. For `stable/linux/x64` the
    // path is `/desktop/stable/catalogs/linux/x64/native/pages/`, then the page ID and `.json`.
    requireValue(
      url(page.url, origin) === `${catalogFolder(id)}pages/${page.pageId}.json`,
      'wrong page catalog path',
    );
  }
  // Runs after the loop, when each entry is known to be an object with a page ID.
  unique(
    pages.map(({ pageId }) => pageId),
    'page address',
  );
  requireValue(
    Array.isArray(disabled) && disabled.every((target) => matches(targetIdPattern, target)),
    'invalid disabled target IDs',
  );
  unique(disabled, 'disabled target ID');
  signatures(document, requireSignatures);
  requireDocumentSize(document);
  return document as unknown as NativeIndexDocument;
}

export function validateNativePage(
  document: unknown,
  { origin = DESKTOP_RELEASE_METADATA_ORIGIN, catalogId, requireSignatures = true }: CatalogRules = {},
): NativePageDocument {
  assertJsonData(document);
  const page = objectFields(document, ['schemaVersion', 'catalogId', 'releases'], ['signatures']);
  requireValue(page.schemaVersion === 1, 'unsupported page schema');
  const id = catalog(page.catalogId, catalogId);
  const { releases } = page;
  requireValue(
    Array.isArray(releases) && releases.length >= 1 && releases.length <= 1024,
    'invalid release list',
  );
  // Each release is checked before the versions are compared below. That comparison covers this
  // page alone, so a version that appears in two pages is not noticed here.
  for (const release of releases) validateRelease(release, origin, id);
  unique(
    releases.map((release) => release.version),
    'release version',
  );
  signatures(document, requireSignatures);
  requireDocumentSize(document);
  return document as unknown as NativePageDocument;
}

/**
 * Checks one release against the catalog of its page. Origin and catalog ID come from the caller,
 * and `catalogId` must have passed `catalog` already, because it is split into three parts below.
 */
function validateRelease(value: unknown, origin: string, catalogId: CatalogId) {
  const release = objectFields(
    value,
    ['version', 'releaseDate', 'releaseNotes', 'artifacts'],
    ['provenance', 'nativeUpdate'],
  );
  version(release.version);
  iso(release.releaseDate);
  const { releaseNotes, artifacts } = release;
  // The list may be empty; a note may have up to 8192 UTF-16 units.
  requireValue(
    Array.isArray(releaseNotes) &&
      releaseNotes.every((note) => typeof note === 'string' && note.length <= 8192),
    'invalid release notes',
  );
  requireValue(Array.isArray(artifacts) && artifacts.length > 0, 'missing manual artifacts');
  const [channel, platform, architecture] = catalogId.split('/');
  for (const entry of artifacts) {
    const artifact = objectFields(entry, ['platform', 'architecture', 'type', 'url', 'sha256']);
    // The entry has to be for the catalog's own platform and architecture, so a `stable/linux/x64`
    // page can't list a Windows installer.
    requireValue(
      artifact.platform === platform &&
        artifact.architecture === architecture &&
        MANUAL_TYPES.includes(artifact.type) &&
        matches(digestPattern, artifact.sha256),
      'invalid manual artifact identity',
    );
    const path = url(artifact.url, origin);
    // Version and digest are part of the path, so another build of the installer needs another
    // address. Version 1.7.0 in `stable/linux/x64` gives
    // `/desktop/stable/linux/x64/1.7.0/sha256-`, then the digest and a slash.
    const folder = `/desktop/${channel}/${platform}/${architecture}/${release.version}/sha256-${artifact.sha256}/`;
    requireValue(
      path.startsWith(folder) && endsWithType(path, String(artifact.type)),
      'invalid manual artifact path',
    );
  }
  unique(
    artifacts.map((artifact) => artifact.url),
    'manual artifact URL',
  );

  const hasProvenance = Object.hasOwn(release, 'provenance');
  if (hasProvenance) {
    const { gitSha, buildId } = objectFields(release.provenance, ['gitSha', 'buildId']);
    requireValue(
      matches(/^[0-9a-f]{40}$/, gitSha) && matches(buildIdPattern, buildId),
      'invalid release provenance',
    );
  }
  // A release without a native update is complete at this point; people can still install it by
  // hand.
  if (!Object.hasOwn(release, 'nativeUpdate')) return;
  // `objectFields` has already refused provenance that is not a record. The second test narrows
  // the type so that `buildId` can be read below.
  requireValue(
    hasProvenance && isPlainRecord(release.provenance),
    'native target requires release provenance',
  );
  const target = validateNativeTarget(release.nativeUpdate, { origin, catalogId });
  // The slash before the build ID matters: without it, build `2.1` would also match a feed that
  // ends in `52.1/`.
  requireValue(
    target.version === release.version && target.feedUrl.endsWith(`/${release.provenance.buildId}/`),
    'native target release identity mismatch',
  );
}
