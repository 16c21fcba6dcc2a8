/*
 * Finds the release notes of the running version on disk and remembers the last version whose
 * notes were seen. The version is normalized once at creation; from then on it picks the record's
 * file name, labels the entry and is compared with the stored version. Notes come from the
 * application's own folder unless a path is given, while the seen mark lives by default under the
 * user's data folder, where markSeen writes it and getSeenStatus reads it.
 */
import { join } from 'node:path';
import { STORAGE_NAME } from '#identity';
import {
  createDesktopChangelogEntry,
  createDesktopChangelogSeenStatus,
  type DesktopChangelogEntry,
  type DesktopChangelogSeenStatus,
} from '#shared';
import type { Application } from '#shell';
import { isMissingFile, readFirstExistingText } from '../life/shippedText';
import { createStoredRecord } from '../life/storedRecord';

const CHANGELOG_ENTRY_MAX_BYTES = 32_768;
const PACKAGED_CHANGELOG_RELEASES_DIR = 'changelog-releases';
const SEEN_STORAGE_DIR = `${STORAGE_NAME}-changelog`;
const SEEN_STORAGE_FILE = 'last-seen-v1.json';

/** What the running version says is new in it, and the record of who has seen that. */
export interface DesktopChangelogRuntime {
  readonly currentVersion: string;
  getNotesForCurrentVersion(): Promise<DesktopChangelogEntry | null>;
  getSeenStatus(): Promise<DesktopChangelogSeenStatus>;
  markSeen(version?: unknown): Promise<DesktopChangelogSeenStatus>;
}

interface DesktopChangelogRuntimeOptions {
  readonly app: Pick<Application, 'getAppPath' | 'getPath' | 'getVersion'>;
  readonly isPerformOffered: boolean;
  readonly releaseEntryPath?: string;
  readonly seenFilePath?: string;
  now?(): Date;
}

/**
 * Anything but text gives an empty string, and so does a lone v, which lets callers fall back with
 * ||. For example, ' v1.6.1 ' becomes '1.6.1'.
 */
function normalizeVersion(value: unknown): string {
  return typeof value === 'string' ? value.trim().replace(/^v/i, '') : '';
}

function resolveDesktopChangelogReleaseCandidates(
  app: Pick<Application, 'getAppPath'>,
  fileName: string,
): string[] {
  const folder = app.getAppPath();
  if (!folder) return [];
  // The order decides: the first of these files that exists is used, even when it is damaged and
  // the other one is good.
  return ['desktop/changelog/releases', PACKAGED_CHANGELOG_RELEASES_DIR].map((place) =>
    join(folder, place, fileName),
  );
}

async function readReleaseRecord(filePaths: readonly string[]): Promise<unknown> {
  const { filePath, text } = await readFirstExistingText(filePaths, 'There are no release notes.');
  // Counts bytes, not characters, and lets exactly 32,768 pass. It comes before parsing, so that
  // oversized text is not parsed at all.
  if (Buffer.byteLength(text) > CHANGELOG_ENTRY_MAX_BYTES)
    throw new Error(`Changelog entry is too large: ${filePath}`);
  try {
    return JSON.parse(text);
  } catch {
    throw new Error(`Changelog entry is not valid JSON: ${filePath}`);
  }
}

export function createDesktopChangelogRuntime({
  app,
  isPerformOffered,
  releaseEntryPath,
  seenFilePath = join(app.getPath('userData'), SEEN_STORAGE_DIR, SEEN_STORAGE_FILE),
  now = () => new Date(),
}: DesktopChangelogRuntimeOptions): DesktopChangelogRuntime {
  const currentVersion = normalizeVersion(app.getVersion()) || '0.0.0';
  const releasePaths =
    releaseEntryPath === undefined
      ? resolveDesktopChangelogReleaseCandidates(app, `${currentVersion}.json`)
      : [releaseEntryPath];
  const seen = createStoredRecord(seenFilePath);
  return {
    currentVersion,
    async getNotesForCurrentVersion() {
      try {
        const record = await readReleaseRecord(releasePaths);
        return createDesktopChangelogEntry(record, currentVersion, isPerformOffered);
      } catch (error) {
        // A version without a record is an ordinary case and gives null; damaged and oversized
        // records reach the caller as errors.
        if (isMissingFile(error)) return null;
        throw error;
      }
    },
    async getSeenStatus() {
      const { lastSeenChangelogVersion } = await seen.read();
      return createDesktopChangelogSeenStatus(currentVersion, lastSeenChangelogVersion);
    },
    async markSeen(version) {
      const lastSeenChangelogVersion = normalizeVersion(version) || currentVersion;
      // Awaited before the status is built, so a write that rejects makes markSeen reject instead
      // of reporting the version as seen.
      await seen.write({ lastSeenChangelogVersion, seenAt: now().toISOString() });
      return createDesktopChangelogSeenStatus(currentVersion, lastSeenChangelogVersion);
    },
  };
}
