import { existsSync, readFileSync, renameSync } from 'node:fs';
import type { StoredChanges, StoredTexts } from '../documentMessages';
import { onceReleasedSync } from '../onceReleased';
import { replaceFile } from '../replaceFile';

/**
 * What pages have stored, in a file of the data folder. It belongs to the person: browsers come and go, and none can be
 * trusted to keep it, or to read what another one has kept.
 */
interface StoredTextsFile {
  /** Not before a first document has told what its browser holds. */
  exists(): boolean;
  read(): StoredTexts;
  change(changes: StoredChanges): void;
  /** Settles when all is written, or can't be: whether it is. */
  whenWritten(): Promise<boolean>;
}

/** A full disk may have room again. */
const RETRY_MS = 5000;

function parse(text: string): StoredTexts {
  const texts: unknown = JSON.parse(text);
  const isRecord = typeof texts === 'object' && texts !== null && !Array.isArray(texts);
  if (isRecord && Object.values(texts).every((value) => typeof value === 'string'))
    return texts as StoredTexts;
  throw new Error('It holds something else.');
}

export function createStoredTextsFile(path: () => string): StoredTextsFile {
  let texts: StoredTexts | null = null;
  let written: StoredTexts | null = null;
  let writing: Promise<boolean> | null = null;
  let retry: NodeJS.Timeout | undefined;

  function load(): StoredTexts {
    try {
      return parse(readFileSync(path(), 'utf8'));
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return {};
      // The next change would replace it, and somebody may still find in it what they miss.
      const aside = `${path()}.${Date.now()}.damaged`;
      try {
        onceReleasedSync(() => renameSync(path(), aside));
        console.error(`The presets and settings in ${path()} can not be read: they are kept as ${aside}.`);
      } catch {
        // Nothing can be written there either.
      }
      return {};
    }
  }
  const read = () => (texts ??= written = load());

  /** However many changes come while the disk is busy, the newest state is written once. */
  async function writeNewest(): Promise<boolean> {
    clearTimeout(retry);
    try {
      while (written !== texts) {
        const newest = texts;
        await replaceFile(path(), JSON.stringify(newest));
        written = newest;
      }
      return true;
    } catch {
      retry = setTimeout(write, RETRY_MS);
      return false;
    }
  }
  const write = () => (writing ??= writeNewest().finally(() => (writing = null)));

  return {
    exists: () => existsSync(path()),
    read,
    change(changes) {
      const changed = new Map(Object.entries(read()));
      for (const [key, text] of Object.entries(changes)) {
        if (text === null) changed.delete(key);
        else changed.set(key, text);
      }
      texts = Object.fromEntries(changed);
      write();
    },
    whenWritten: write,
  };
}
