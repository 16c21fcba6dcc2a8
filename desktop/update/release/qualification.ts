import { isRecord } from '#engine';
import { MAKER_ADDRESSES, readBuildConfig } from '#shared';
import { type CatalogId, sessionPattern, supportedTargets } from './metadataFields';

/**
 * A private index that a build is bound to, so that its maker can try a release before anybody else gets it. It only
 * says where to look: what is trusted stays the same.
 */
export interface DesktopUpdateQualification {
  readonly session: string;
  readonly indexUrl: string;
  readonly sourceVersion: string;
}

const SOURCE_VERSION = /^(0|[1-9]\d*)\.(0|[1-9]\d*)\.(0|[1-9]\d*)(?:-([0-9A-Za-z]+(?:[.-][0-9A-Za-z]+)*))?$/;

export function validateDesktopUpdateQualification(
  value: unknown,
  { catalogId }: { readonly catalogId?: CatalogId } = {},
): DesktopUpdateQualification {
  const { indexUrl, session, sourceVersion, ...others } = isRecord(value) ? value : {};
  const parts = SOURCE_VERSION.exec(String(sourceVersion));
  if (Object.keys(others).length > 0 || !sessionPattern.test(String(session)) || !parts)
    throw new Error('invalid-update-qualification');
  const [, major, minor, patch, pre = ''] = parts;
  if (
    ![major, minor, patch].map(Number).every(Number.isSafeInteger) ||
    pre.split('.').some((part) => /^0\d+$/.test(part))
  )
    throw new Error('invalid-update-qualification-version');
  const prefix = `${MAKER_ADDRESSES.downloads}/desktop/qualification/${session}/`;
  const catalogs = supportedTargets
    .map((target) => `${pre ? 'beta' : 'stable'}/${target}`)
    .filter((id) => catalogId === undefined || id === catalogId);
  const addresses = catalogs.map((id) => prefix + id.replace('/', '/catalogs/').concat('/native/index.json'));
  if (!addresses.includes(String(indexUrl))) throw new Error('invalid-update-qualification-index');
  return Object.freeze({
    session: String(session),
    indexUrl: String(indexUrl),
    sourceVersion: String(sourceVersion),
  });
}

/** Only the build can bind one; a release binds none. */
export function resolveDesktopUpdateQualification(catalogId: CatalogId): DesktopUpdateQualification | null {
  const { releaseQualification } = readBuildConfig();
  return releaseQualification
    ? validateDesktopUpdateQualification(releaseQualification, { catalogId })
    : null;
}
