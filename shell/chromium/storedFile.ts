import { readFileSync, renameSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { onceReleased, onceReleasedSync } from './onceReleased';

// The one way to read what people would miss. A file that can't be read for now may still hold all of it, and whoever
// went on as if it were empty would replace it with the next change. So that is thrown.

function unlessMissing(error: unknown): null {
  if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
  throw error;
}

/** Null where there is no such file. */
export function readIfThere(path: string): Buffer | null {
  try {
    return onceReleasedSync(() => readFileSync(path));
  } catch (error) {
    return unlessMissing(error);
  }
}

function parseOrSetAside<Content>(path: string, text: string, parse: (text: string) => Content) {
  try {
    return parse(text);
  } catch {
    // The next change would replace it, and somebody may still find in it what they miss.
    const aside = `${path}.${Date.now()}.damaged`;
    try {
      onceReleasedSync(() => renameSync(path, aside));
      console.error(`${path} is damaged: it is kept as ${aside}.`);
    } catch {
      // Nothing can be written there either.
    }
    return null;
  }
}

/** Null where there is none, or a damaged one, which is set aside: `parse` throws at what it doesn't understand. */
export async function readStoredFile<Content>(path: string, parse: (text: string) => Content) {
  const text = await onceReleased(() => readFile(path, 'utf8')).catch(unlessMissing);
  return text === null ? null : parseOrSetAside(path, text, parse);
}

/** The same for those who need it in this very turn. */
export function readStoredFileSync<Content>(path: string, parse: (text: string) => Content) {
  const bytes = readIfThere(path);
  return bytes && parseOrSetAside(path, bytes.toString(), parse);
}
