import { APP_USER_MODEL_ID } from '#identity';
import { MAKER_ADDRESSES, readBuildConfig } from '#shared';

// What a build settles about releases. The maker's signer uses the same algorithm name and key id.

/** Where catalogs, feeds and installers come from. People may open manual downloads there too. */
export const DESKTOP_RELEASE_METADATA_ORIGIN: string = MAKER_ADDRESSES.downloads;

const { releasePublicKey } = readBuildConfig();

/** What signatures call the maker's key. */
export const KEY_ID = 'desktop-release-metadata-v1';

/** Proves a document to be the maker's. A build without a key trusts nobody, and so has no catalog. */
export const DESKTOP_RELEASE_METADATA_PUBLIC_KEYS: Readonly<Record<string, string>> = Object.freeze(
  releasePublicKey ? { [KEY_ID]: releasePublicKey } : ({} as Record<string, string>),
);

export const SIGNATURE_ALGORITHM = 'ed25519-sha512';

/** The longest document of a catalog. */
export const METADATA_DOCUMENT_MAX_BYTES = 524_288;

/** Under this name the system's credential store keeps what was accepted last. */
export const SERVICE_NAME = `${APP_USER_MODEL_ID}.release-metadata`;
