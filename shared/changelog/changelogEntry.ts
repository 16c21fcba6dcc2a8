import { isRecord } from '#engine';

const MAX_NOTES = 12;
const MAX_NOTE_LENGTH = 240;

/** What is new in one release, in sentences for people. */
export interface DesktopChangelogEntry {
  readonly version: string;
  readonly publishedAt: string | null;
  readonly notes: readonly string[];
}

/** Whose news people have last seen. */
export interface DesktopChangelogSeenStatus {
  readonly currentVersion: string;
  readonly lastSeenVersion: string | null;
  readonly hasUnseenChangelog: boolean;
}

export function normalizeChangelogNotes(notes: unknown): string[] {
  if (!Array.isArray(notes)) return [];
  return notes
    .map((note) => (typeof note === 'string' ? note.trim().slice(0, MAX_NOTE_LENGTH) : ''))
    .filter(Boolean)
    .slice(0, MAX_NOTES);
}

/** Reads the record that ships with a release; null when it is none. Performers have notes of their own. */
export function createDesktopChangelogEntry(
  record: unknown,
  currentVersion: string,
  isPerformOffered: boolean,
): DesktopChangelogEntry | null {
  if (!isRecord(record)) return null;
  const { version, publishedAt, notes, performerNotes } = record;
  return {
    version: typeof version === 'string' ? version : currentVersion,
    publishedAt: typeof publishedAt === 'string' ? publishedAt : null,
    notes: [
      ...normalizeChangelogNotes(notes),
      ...(isPerformOffered ? normalizeChangelogNotes(performerNotes) : []),
    ],
  };
}

export function createDesktopChangelogSeenStatus(
  currentVersion: string,
  lastSeenVersion: unknown,
): DesktopChangelogSeenStatus {
  return {
    currentVersion,
    lastSeenVersion: typeof lastSeenVersion === 'string' && lastSeenVersion ? lastSeenVersion : null,
    hasUnseenChangelog: lastSeenVersion !== currentVersion,
  };
}
