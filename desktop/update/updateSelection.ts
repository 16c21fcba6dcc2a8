import { statSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import type { DesktopUpdateInstallerKind } from '#shared';
import type { ManualArtifact } from './release/nativeCatalog';
import type { NativeArtifact, NativePlatform, NativeTargetDescriptor } from './release/nativeTarget';
import type { CatalogRelease } from './release/releaseCatalog';
import { compareDesktopUpdateVersions } from './updateVersions';

/** What each kind of installation can replace itself with; all others are offered a download. */
export const NATIVE_INSTALLERS: Readonly<
  Partial<
    Record<
      DesktopUpdateInstallerKind,
      { readonly platform: NativePlatform; readonly type: NativeArtifact['type'] }
    >
  >
> = {
  'macos-zip': { platform: 'macos', type: 'zip' },
  nsis: { platform: 'windows', type: 'exe' },
  appimage: { platform: 'linux', type: 'appimage' },
};

export function resolveDesktopUpdateInstallerKind({
  platform = process.platform,
  isPackaged = false,
  env = process.env,
  stat = statSync,
}: {
  readonly platform?: string;
  readonly isPackaged?: boolean;
  readonly env?: NodeJS.ProcessEnv;
  readonly stat?: (path: string) => { isFile(): boolean } | undefined;
} = {}): DesktopUpdateInstallerKind {
  if (!isPackaged) return 'unknown';
  if (platform === 'darwin') return 'macos-zip';
  if (platform === 'win32') return 'nsis';
  if (platform !== 'linux' || env.SNAP) return 'unsupported';
  try {
    if (env.APPIMAGE && isAbsolute(env.APPIMAGE) && stat(env.APPIMAGE)?.isFile()) return 'appimage';
  } catch {
    // Nothing there: it was started another way.
  }
  return 'deb';
}

/** What an update can be for the running build. */
export interface DesktopUpdateSelection {
  readonly latest: CatalogRelease | null;
  /** The release on offer. */
  readonly selected: CatalogRelease | null;
  /** How the application can install it by itself. */
  readonly nativeTarget: NativeTargetDescriptor | null;
  readonly blockedReason: 'target-withdrawn' | 'manual-delivery' | null;
  readonly phase: 'current' | 'available' | 'manual-only';
}

export function selectDesktopUpdate({
  releases = [],
  currentVersion,
  installerKind,
  disabledNativeTargetIds = [],
}: {
  readonly releases?: readonly CatalogRelease[];
  readonly currentVersion: string;
  readonly installerKind: DesktopUpdateInstallerKind;
  readonly disabledNativeTargetIds?: readonly string[];
}): DesktopUpdateSelection {
  const [latest = null] = [...releases].sort((left, right) =>
    compareDesktopUpdateVersions(right.version, left.version),
  );
  if (!latest || compareDesktopUpdateVersions(latest.version, currentVersion) <= 0)
    return { latest, selected: null, nativeTarget: null, blockedReason: null, phase: 'current' };
  const target = latest.nativeUpdate;
  const installer = NATIVE_INSTALLERS[installerKind];
  const isWithdrawn = target !== undefined && disabledNativeTargetIds.includes(target.targetId);
  if (
    target &&
    !isWithdrawn &&
    target.platform === installer?.platform &&
    target.artifact.type === installer.type
  )
    return { latest, selected: latest, nativeTarget: target, blockedReason: null, phase: 'available' };
  const blockedReason = isWithdrawn ? 'target-withdrawn' : 'manual-delivery';
  return { latest, selected: latest, nativeTarget: null, blockedReason, phase: 'manual-only' };
}

/** The installers that people of a platform would take, the best first. */
const MANUAL_PREFERENCES: Readonly<Record<string, readonly ManualArtifact['type'][]>> = {
  darwin: ['dmg', 'zip'],
  win32: ['exe'],
  linux: ['appimage', 'deb'],
};

/** The address of the installer that people download by hand, or null. */
export function findManualInstaller(
  artifacts: readonly ManualArtifact[] = [],
  installerKind: DesktopUpdateInstallerKind,
  platform: string,
): string | null {
  const types = installerKind === 'deb' ? (['deb'] as const) : MANUAL_PREFERENCES[platform];
  const preferred = types?.map((type) => artifacts.find((artifact) => artifact.type === type));
  return preferred?.find(Boolean)?.url ?? null;
}
