import type { PageContract } from '../pageContract';
import type { DesktopChangelogEntry, DesktopChangelogSeenStatus } from './changelogEntry';

export interface ChangelogOperations {
  /** Null when this version comes without news. */
  getNotesForCurrentVersion(): Promise<DesktopChangelogEntry | null>;
  getSeenStatus(): Promise<DesktopChangelogSeenStatus>;
  /** Without a version, the running one has been seen. */
  markSeen(version?: string): Promise<DesktopChangelogSeenStatus>;
  /** The menu asks to show the news. */
  subscribeOpenPanel(listener: (request: object) => void): () => void;
}

export const CHANGELOG: PageContract<ChangelogOperations> = {
  getNotesForCurrentVersion: { asks: 'tessel:changelog:get-notes' },
  getSeenStatus: { asks: 'tessel:changelog:get-seen-status' },
  markSeen: { asks: 'tessel:changelog:mark-seen' },
  subscribeOpenPanel: { hears: 'tessel:changelog:open-panel' },
};
