import { open, rename, rm, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { onceReleased } from './onceReleased';

/** Without it, a power cut may bring back the file that was replaced. */
async function flushFolder(folder: string) {
  // Windows opens no folders, and writes their entries down by itself.
  const handle = await open(folder).catch(() => null);
  await handle?.sync().catch(() => {});
  await handle?.close();
}

/**
 * Whoever reads the file finds the old text or the new one, whatever happens meanwhile; and the new one once this has
 * settled, also after a power cut. Two that write at once need drafts of their own.
 */
export async function replaceFile(path: string, text: string, draft = `${path}.new`): Promise<void> {
  try {
    await writeFile(draft, text, { flush: true, mode: 0o600 });
    await onceReleased(() => rename(draft, path));
  } catch (error) {
    await onceReleased(() => rm(draft, { force: true })).catch(() => {});
    throw error;
  }
  await flushFolder(dirname(path));
}
