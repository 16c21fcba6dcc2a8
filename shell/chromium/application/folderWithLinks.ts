import { createHash } from 'node:crypto';
import { linkSync, mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { STORAGE_NAME } from '#identity';
import { removeWhereClosed } from '../frames/frameFolder';
import { onceReleasedSync } from '../onceReleased';

/** Whether its drive does: the lock is a hard link, and each browser's profile has a soft one. */
function knowsLinks(folder: string): boolean {
  const trial = mkdtempSync(join(folder, 'links-'));
  const file = join(trial, 'file');
  try {
    writeFileSync(file, '');
    onceReleasedSync(() => linkSync(file, join(trial, 'hard')));
    onceReleasedSync(() => symlinkSync(trial, join(trial, 'soft'), 'junction'));
    return true;
  } catch (error) {
    // A full disk is no reason to leave what lies there already.
    return ['ENOSPC', 'EDQUOT'].includes((error as NodeJS.ErrnoException).code!);
  } finally {
    removeWhereClosed(trial);
  }
}

/** What needs links lies there where a data folder's drive knows none. */
export function homeForLinks(dataFolder: string): string {
  const name = createHash('sha256').update(dataFolder).digest('hex').slice(0, 16);
  return join(process.env.LOCALAPPDATA || join(homedir(), '.local/share'), STORAGE_NAME, name);
}

const found = new Map<string, string>();

/**
 * Where those files of a data folder lie that need links, as the lock and the browsers' profiles do: in the folder
 * itself, or in the home folder where its drive knows none, as memory sticks and some of a network's.
 */
export function folderWithLinks(dataFolder: string): string {
  const known = found.get(dataFolder);
  if (known) return known;
  const folder = knowsLinks(dataFolder) ? dataFolder : homeForLinks(dataFolder);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  found.set(dataFolder, folder);
  return folder;
}
