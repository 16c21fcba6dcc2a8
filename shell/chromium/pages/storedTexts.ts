import { existsSync, readFileSync, renameSync, watchFile } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { hostname } from 'node:os';
import { setTimeout as sleep } from 'node:timers/promises';
import type { StoredChanges, StoredTexts } from '../documentMessages';
import { onceReleasedSync } from '../onceReleased';
import { replaceFile } from '../replaceFile';
import { applyChanges, findChanges } from '../storedChanges';

/**
 * What pages have stored, in a file of the data folder. It belongs to the person: browsers come and go, and none can be
 * trusted to keep it, or to read what another one has kept.
 */
interface StoredTextsFile {
  /** Not before a first document has told what its browser holds. */
  exists(): boolean;
  read(): StoredTexts;
  change(changes: StoredChanges): void;
  /** Settles when all is written, or can't be for now: whether it is. */
  whenWritten(): Promise<boolean>;
}

/** A full disk may have room again. */
const RETRY_MS = 5000;
/** A network's drive may never answer. */
const PATIENCE_MS = 10_000;
/** How often to look whether another computer has changed the file. */
const LOOK_MS = 2000;

function parse(text: string): StoredTexts {
  const texts: unknown = JSON.parse(text);
  const isRecord = typeof texts === 'object' && texts !== null && !Array.isArray(texts);
  if (isRecord && Object.values(texts).every((value) => typeof value === 'string'))
    return texts as StoredTexts;
  throw new Error('It holds something else.');
}

/** Calls back with what was changed on another computer: a home folder can be in use on several. */
export function createStoredTextsFile(
  path: () => string,
  changedElsewhere: (changes: StoredChanges) => void = () => {},
): StoredTextsFile {
  let texts: StoredTexts | null = null;
  /** As the file holds them, as far as is known. */
  let written: StoredTexts = {};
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
  function read(): StoredTexts {
    if (texts) return texts;
    texts = written = load();
    watchFile(path(), { interval: LOOK_MS, persistent: false }, write);
    return texts;
  }

  /** Takes over what was changed elsewhere, but for what has changed here as well. */
  async function catchUp() {
    const found = await readFile(path(), 'utf8')
      .then(parse)
      .catch(() => null);
    // Missing or damaged, it gets everything anew with the next change.
    if (!found || Object.keys(findChanges(written, found)).length === 0) return;
    const before = read();
    texts = before === written ? found : applyChanges(found, findChanges(written, before));
    written = found;
    changedElsewhere(findChanges(before, texts));
  }

  /** However many changes come while the disk is busy, the newest state is written once. */
  async function writeNewest(): Promise<boolean> {
    clearTimeout(retry);
    if (!texts) return true;
    try {
      await catchUp();
      while (written !== read()) {
        const newest = read();
        await replaceFile(path(), JSON.stringify(newest), `${path()}.${hostname()}.new`);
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
      texts = applyChanges(read(), changes);
      write();
    },
    whenWritten: () => Promise.race([write(), sleep(PATIENCE_MS, false, { ref: false })]),
  };
}
