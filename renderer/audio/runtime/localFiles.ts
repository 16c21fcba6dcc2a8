/** A file the user opened, known by its name, size and time of change. */
export interface LocalFileEntry {
  readonly id: string;
  readonly file: File;
  readonly name: string;
  readonly size: number;
  readonly lastModified: number;
}

/** The opened files in their order, and the place that plays: −1 when nothing of the queue does. */
export interface LocalFileQueue {
  readonly entries: readonly LocalFileEntry[];
  readonly activeIndex: number;
}

export const EMPTY_LOCAL_FILE_QUEUE: LocalFileQueue = Object.freeze({ entries: [], activeIndex: -1 });

const RECENT_UPLOADS_LIMIT = 4;

function buildLocalFileId(file: File): string {
  return `${file.name}:${file.size}:${file.lastModified}`;
}

export function buildLocalFileEntry(file: File): LocalFileEntry {
  const { name, size, lastModified } = file;
  return { id: buildLocalFileId(file), file, name, size, lastModified };
}

/** Newest first, each file once. */
export function addRecentUpload(
  uploads: readonly LocalFileEntry[],
  entry: LocalFileEntry,
): readonly LocalFileEntry[] {
  return [entry, ...uploads.filter(({ id }) => id !== entry.id)].slice(0, RECENT_UPLOADS_LIMIT);
}
