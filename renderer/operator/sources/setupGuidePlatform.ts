import { type ClientPlatform, detectClientPlatform } from '../../page/clientPlatform';

const DESKTOP_PLATFORMS: Readonly<Record<string, ClientPlatform | undefined>> = {
  darwin: 'macos',
  win32: 'windows',
  linux: 'linux',
};

/** Whose words and keys to use; the desktop knows better than the browser's agent. */
export function resolveSetupGuidePlatform(): ClientPlatform {
  return DESKTOP_PLATFORMS[globalThis.desktopApi?.platform ?? ''] ?? detectClientPlatform(navigator);
}

export const formatOpenFileShortcut = (isMac: boolean) => (isMac ? '⌘O' : 'Ctrl+O');
