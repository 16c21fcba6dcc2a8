/*
 * Checks the description of an installer that the application fetches by itself, and later the
 * feed found beside that installer. `validateNativeTarget` takes channel, platform and
 * architecture from the feed's path and holds the other members against them. Its last step
 * recomputes the target ID over the descriptor, so the ID stands for the exact content.
 * `validateFeed` expects a target that has passed this check, and reports any difference under one
 * failure code.
 */
import { createFailure } from '../codedFailure';
import { DESKTOP_RELEASE_METADATA_ORIGIN } from '../releaseSettings';
import { assertJsonData, canonicalDocumentBytes, requireValue } from './metadataDocument';
import {
  type CatalogId,
  catalog,
  digestPattern,
  iso,
  matches,
  objectFields,
  size,
  targetIdPattern,
  url,
  version,
} from './metadataFields';
import { sha256 } from './metadataSignatures';

/** An installer that the application itself can fetch and start, and the feed that describes it once more. */
export interface NativeTargetDescriptor {
  /** Follows from all other members, so that a changed target is another one. */
  readonly targetId: string;
  readonly provider: 'generic';
  readonly feedUrl: string;
  /**
   * Its address is `feedUrl` plus a file name that follows from channel and platform.
   */
  readonly channelFile: { readonly url: string; readonly sha256: string; readonly size: number };
  readonly artifact: NativeArtifact;
  readonly version: string;
  readonly platform: NativePlatform;
  readonly architecture: 'arm64' | 'x64';
}

export type NativePlatform = 'macos' | 'windows' | 'linux';

export interface NativeArtifact {
  readonly url: string;
  readonly type: 'zip' | 'exe' | 'appimage';
  /** In base64. */
  readonly sha512: string;
  readonly size: number;
}

/** What lies beside an installer and says which one it is. */
export interface NativeChannelFeed {
  readonly version: string;
  readonly platform: NativePlatform;
  readonly architecture: 'arm64' | 'x64';
  readonly releaseDate: string;
  readonly files: readonly [NativeArtifact];
}

/** How each platform's installers and feeds are named. */
const NATIVE_PLATFORMS: Readonly<
  Record<NativePlatform, { readonly installer: NativeArtifact['type']; readonly feedEnding: string }>
> = {
  macos: { installer: 'zip', feedEnding: '-mac' },
  windows: { installer: 'exe', feedEnding: '' },
  linux: { installer: 'appimage', feedEnding: '-linux' },
};

/**
 * Captures channel, platform and architecture, and ends in a build ID and a slash, as in
 * `/desktop/stable/feeds/linux/x64/52.1/`. Platform and architecture are matched separately, so
 * pairs that no catalog supports get through here and are refused later by `catalog`.
 */
const FEED_PATH =
  /^\/desktop\/(stable|beta)\/feeds\/(macos|windows|linux)\/(arm64|x64)\/[1-9]\d*\.[1-9]\d*\/$/;

/**
 * Leaves out `targetId` itself, since a digest can't cover its own value. The remaining members
 * are hashed in canonical form.
 */
export function nativeTargetId({ targetId: _, ...descriptor }: Readonly<Record<string, unknown>>): string {
  return `sha256-${sha256(canonicalDocumentBytes(descriptor))}`;
}

/**
 * Lowers the case of the path alone, so `App.AppImage` matches `appimage`, while `type` has to be
 * given in lower case.
 */
export const endsWithType = (path: string, type: string) => path.toLowerCase().endsWith(`.${type}`);

export function validateNativeTarget(
  descriptor: unknown,
  {
    origin = DESKTOP_RELEASE_METADATA_ORIGIN,
    catalogId,
  }: { readonly origin?: string; readonly catalogId?: CatalogId } = {},
): NativeTargetDescriptor {
  assertJsonData(descriptor);
  const target = objectFields(descriptor, [
    'targetId',
    'provider',
    'feedUrl',
    'channelFile',
    'artifact',
    'version',
    'platform',
    'architecture',
  ]);
  requireValue(
    target.provider === 'generic' && matches(targetIdPattern, target.targetId),
    'invalid native provider or target ID',
  );
  version(target.version);
  const feedPath = url(target.feedUrl, origin);
  const feed = FEED_PATH.exec(feedPath);
  requireValue(feed, 'feed must use an immutable candidate ID');
  const [, channel, platform, architecture] = feed;
  // Refuses unsupported pairs such as `windows/arm64`, which `FEED_PATH` lets through, and also a
  // catalog other than the expected one.
  catalog(`${channel}/${platform}/${architecture}`, catalogId);
  requireValue(
    target.platform === platform && target.architecture === architecture,
    'wrong native platform or architecture',
  );

  const channelFile = objectFields(target.channelFile, ['url', 'sha256', 'size']);
  const artifact = objectFields(target.artifact, ['url', 'type', 'sha512', 'size']);
  url(channelFile.url, origin);
  const artifactPath = url(artifact.url, origin);
  // The cast holds because `FEED_PATH` admits just the three platforms that are keys of this
  // table.
  const { installer, feedEnding } = NATIVE_PLATFORMS[platform as NativePlatform];
  // Stable on Linux gives `latest-linux.yml`; beta on Windows gives `beta.yml`.
  const feedFile = `${channel === 'stable' ? 'latest' : 'beta'}${feedEnding}.yml`;
  // Joining the two works without a separator because `FEED_PATH` requires the feed address to end
  // in a slash.
  requireValue(channelFile.url === `${target.feedUrl}${feedFile}`, 'wrong exact-release channel file');
  requireValue(matches(digestPattern, channelFile.sha256), 'invalid channel digest');
  size(channelFile.size);
  // The installer must lie directly in the feed's folder: what remains after `feedPath` may be
  // `app.zip`, but not `other/app.zip`.
  requireValue(
    artifact.type === installer &&
      artifactPath.startsWith(feedPath) &&
      !artifactPath.slice(feedPath.length).includes('/') &&
      endsWithType(artifactPath, installer),
    'wrong native artifact location or type',
  );
  const sha512 = typeof artifact.sha512 === 'string' ? artifact.sha512 : '';
  // Node's decoder skips characters that are not base64, so the length alone proves little.
  // Encoding again and comparing accepts just the canonical text, which for 64 bytes is 88
  // characters with two padding signs.
  const digest = Buffer.from(sha512, 'base64');
  requireValue(digest.length === 64 && digest.toString('base64') === sha512, 'invalid artifact SHA-512');
  size(artifact.size);
  // Any member that differs from what was hashed gives another ID and is refused here.
  requireValue(target.targetId === nativeTargetId(target), 'native descriptor digest mismatch');
  return descriptor as unknown as NativeTargetDescriptor;
}

/** The feed has to describe the very installer that the signed target names. */
export function validateFeed(feed: unknown, target: NativeTargetDescriptor): NativeChannelFeed {
  // The reasons given inside are for readers of the code; the `catch` replaces them with a single
  // coded failure, whatever went wrong.
  try {
    const fields = objectFields(feed, ['version', 'platform', 'architecture', 'releaseDate', 'files']);
    for (const name of ['version', 'platform', 'architecture'] as const)
      requireValue(fields[name] === target[name], name);
    // The target has no release date to compare with, so only the form is checked.
    iso(fields.releaseDate);
    requireValue(Array.isArray(fields.files) && fields.files.length === 1, 'files');
    const file = objectFields(fields.files[0], ['url', 'type', 'sha512', 'size']);
    // `url` is left out because the feed may write it relative to its own address; it is resolved
    // and compared below.
    for (const name of ['type', 'sha512', 'size'] as const)
      requireValue(file[name] === target.artifact[name], name);
    // Resolves against the feed's folder, so a bare file name and the full address both match.
    // Text that can't be parsed makes `URL` throw, which ends in the same failure.
    requireValue(
      typeof file.url === 'string' && new URL(file.url, target.feedUrl).href === target.artifact.url,
      'url',
    );
    return feed as NativeChannelFeed;
  } catch {
    throw createFailure('update-feed-mismatch');
  }
}
