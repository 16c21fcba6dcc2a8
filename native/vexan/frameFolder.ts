import { lstatSync, mkdtempSync, readdirSync, rmSync, statfsSync, truncateSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';

function isRoomy(folder: string) {
  try {
    const { blocks, bsize } = statfsSync(folder);
    return blocks * bsize >= 2 ** 29;
  } catch {
    return false;
  }
}

/**
 * Pictures lie in shared memory, or where that is missing or small (64 MB in some containers) in temporary files,
 * which the system keeps in memory just as well. The desktop shell chooses its place by the same rule: pages get
 * pictures as links, and a link can't leave its file system.
 */
const FRAME_ROOT = isRoomy('/dev/shm') ? '/dev/shm' : tmpdir();

/** A new folder that only this user can open. Its name tells whose process it belongs to. */
export function createFrameFolder(): string {
  return mkdtempSync(join(FRAME_ROOT, `tessel-frames-${process.pid}-`));
}

/** Whether a path names a folder that this user has made in this way. Others can put links here under any name. */
export function isFrameFolder(path: string): boolean {
  if (dirname(path) !== FRAME_ROOT || !/^tessel-frames-\d+-\w+$/.test(basename(path))) return false;
  const status = lstatSync(path, { throwIfNoEntry: false });
  if (!status?.isDirectory()) return false;
  return process.platform === 'win32' || (status.uid === process.getuid?.() && (status.mode & 0o77) === 0);
}

/** All that this user has made and that are still there, of every process. */
export const listFrameFolders = (): string[] =>
  readdirSync(FRAME_ROOT)
    .map((name) => join(FRAME_ROOT, name))
    .filter(isFrameFolder);

/** Gives the memory back at once, also when others still hold the file open. */
export function removePicture(path: string): void {
  try {
    truncateSync(path);
  } catch {
    // It is gone already.
  }
  rmSync(path, { force: true });
}

export function removeFrameFolder(folder: string): void {
  try {
    for (const name of readdirSync(folder)) removePicture(join(folder, name));
  } catch {
    // It is gone already.
  }
  rmSync(folder, { recursive: true, force: true });
}
