import { createHash, generateKeyPairSync, type KeyObject, sign } from 'node:crypto';
import { DESKTOP_RELEASE_METADATA_ORIGIN, SIGNATURE_ALGORITHM } from '../releaseSettings';
import { canonicalDocumentBytes } from './metadataDocument';
import { sha256, signingInput } from './metadataSignatures';
import { type NativeTargetDescriptor, nativeTargetId } from './nativeTarget';

// A maker of releases for tests, with a key of its own for each run.

export interface Maker {
  readonly publicKey: string;
  readonly privateKey: KeyObject;
}

export function createMaker(): Maker {
  const { publicKey, privateKey } = generateKeyPairSync('ed25519');
  return { publicKey: publicKey.export({ type: 'spki', format: 'pem' }).toString(), privateKey };
}

export const KEY_ID = 'desktop-release-metadata-v1';

export function signDocument<Document extends object>(
  { privateKey }: Maker,
  document: Document,
  kid = KEY_ID,
) {
  const value = sign(null, signingInput(document), privateKey).toString('base64url');
  return { ...document, signatures: [{ kid, algorithm: SIGNATURE_ALGORITHM, encoding: 'base64url', value }] };
}

/** Recomputes what follows from a target's content. */
export const sealTarget = (target: Record<string, unknown>) => ({
  ...target,
  targetId: nativeTargetId(target),
});

export interface ReleaseFacts {
  readonly version: string;
  readonly buildId: string;
  readonly gitSha?: string;
  readonly installer?: Buffer;
  readonly origin?: string;
  readonly platform?: 'linux' | 'macos';
}

const PLATFORMS = {
  linux: { architecture: 'x64', type: 'appimage', ending: 'AppImage', feed: 'latest-linux.yml' },
  macos: { architecture: 'arm64', type: 'zip', ending: 'zip', feed: 'latest-mac.yml' },
};

/** A release with everything that lies beside it on the server, by address. */
export function createRelease({
  version,
  buildId,
  gitSha = 'b'.repeat(40),
  installer = Buffer.from(`installer of ${version}`),
  origin = DESKTOP_RELEASE_METADATA_ORIGIN,
  platform = 'linux',
}: ReleaseFacts) {
  const { architecture, type, ending, feed: feedName } = PLATFORMS[platform];
  const feedUrl = `${origin}/desktop/stable/feeds/${platform}/${architecture}/${buildId}/`;
  const artifact = {
    url: `${feedUrl}Tessel-${version}.${ending}`,
    type,
    sha512: createHash('sha512').update(installer).digest('base64'),
    size: installer.length,
  };
  const identity = { version, platform, architecture };
  const releaseDate = '2026-05-01T00:00:00.000Z';
  const feed = Buffer.from(JSON.stringify({ ...identity, releaseDate, files: [artifact] }));
  const channelFile = { url: `${feedUrl}${feedName}`, sha256: sha256(feed), size: feed.length };
  const target = sealTarget({
    ...identity,
    provider: 'generic',
    feedUrl,
    channelFile,
    artifact,
  }) as unknown as NativeTargetDescriptor;
  const digest = sha256(installer);
  const release = {
    version,
    releaseDate,
    releaseNotes: ['Brighter caustics.'],
    artifacts: [
      {
        platform,
        architecture,
        type,
        sha256: digest,
        url: `${origin}/desktop/stable/${platform}/${architecture}/${version}/sha256-${digest}/Tessel.${ending}`,
      },
    ],
    provenance: { gitSha, buildId },
    nativeUpdate: target,
  };
  return {
    release,
    target,
    files: new Map([
      [channelFile.url, feed],
      [artifact.url, installer],
    ]),
  };
}

/** An index with its pages, signed, by address. */
export function createSignedCatalog(
  maker: Maker,
  {
    releases,
    revision = 1,
    issuedAtMs = Date.now(),
    disabled = [],
    origin = DESKTOP_RELEASE_METADATA_ORIGIN,
  }: {
    /** One page each. */
    readonly releases: readonly (readonly object[])[];
    readonly revision?: number;
    readonly issuedAtMs?: number;
    readonly disabled?: readonly string[];
    readonly origin?: string;
  },
) {
  const catalogId = 'stable/linux/x64';
  const folder = `${origin}/desktop/stable/catalogs/linux/x64/native/`;
  const files = new Map<string, Buffer>();
  const pages = releases.map((page) => {
    const bytes = canonicalDocumentBytes(
      signDocument(maker, { schemaVersion: 1, catalogId, releases: page }),
    );
    const pageId = `sha256-${sha256(bytes)}`;
    const url = `${folder}pages/${pageId}.json`;
    files.set(url, bytes);
    return { pageId, url, sha256: sha256(bytes), size: bytes.length };
  });
  const index = signDocument(maker, {
    schemaVersion: 1,
    catalogId,
    revision,
    issuedAt: new Date(issuedAtMs).toISOString(),
    expiresAt: new Date(issuedAtMs + 86_400_000).toISOString(),
    pages,
    disabledNativeTargetIds: disabled,
  });
  const indexUrl = `${folder}index.json`;
  files.set(indexUrl, Buffer.from(JSON.stringify(index)));
  return { index, indexUrl, files };
}
