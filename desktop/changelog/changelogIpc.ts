/*
 * Binds the changelog contract to the runtime's methods; markSeen is wrapped to drop the event, so
 * that the version arrives as its first argument.
 */
import { CHANGELOG } from '#shared';
import type { ChannelRegistry } from '#shell';
import { serveContract } from '../rules/serveContract';
import type { DesktopChangelogRuntime } from './changelogRuntime';

export function installDesktopChangelogIpc(
  host: ChannelRegistry,
  { getNotesForCurrentVersion, getSeenStatus, markSeen }: DesktopChangelogRuntime,
): void {
  serveContract(host, CHANGELOG, {
    getNotesForCurrentVersion,
    getSeenStatus,
    markSeen: (_event, version) => markSeen(version),
  });
}
