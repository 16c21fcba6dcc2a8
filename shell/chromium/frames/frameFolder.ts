import { mkdirSync, mkdtempSync, readdirSync, rmSync, statfsSync, symlinkSync, truncateSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

function isRoomy(folder: string) {
  try {
    const { blocks, bsize } = statfsSync(folder);
    return blocks * bsize >= 2 ** 29;
  } catch {
    return false;
  }
}

/** Where pictures lie that several processes read: one file system, since pages get them as links. */
const FRAME_ROOT = isRoomy('/dev/shm') ? '/dev/shm' : tmpdir();

function isAlive(pid: number) {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}

/** Shared memory outlives a process that was killed. */
function clearUpAfterTheDead() {
  for (const name of readdirSync(FRAME_ROOT)) {
    const [, pid] = /^tessel-frames-(\d+)-/.exec(name) ?? [];
    if (pid === undefined || isAlive(Number(pid))) continue;
    // Another user's is none of ours.
    try {
      rmSync(join(FRAME_ROOT, name), { recursive: true, force: true });
    } catch {}
  }
}

const folders = new Set<string>();

/** A new folder that only this user can open, gone with this process at the latest. */
export function createFrameFolder(): string {
  if (folders.size === 0) {
    clearUpAfterTheDead();
    process.once('exit', () => [...folders].forEach(removeFrameFolder));
  }
  const folder = mkdtempSync(join(FRAME_ROOT, `tessel-frames-${process.pid}-`));
  folders.add(folder);
  return folder;
}

export function removeFrameFolder(folder: string): void {
  folders.delete(folder);
  rmSync(folder, { recursive: true, force: true });
}

/** Gives a picture's memory back at once, also when a page still holds it open. */
export function removePicture(path: string): void {
  try {
    truncateSync(path);
  } catch {
    // It is gone already.
  }
  rmSync(path, { force: true });
}

/** The folder below a browser's profile in which its pages' own files lie. */
export const pageFilesFolder = (profileFolder: string) => join(profileFolder, 'Default', 'File System');

/**
 * Lets the files of a browser's pages lie where pictures do. Only while no browser uses the profile; gives the
 * operation that ends it.
 */
export function shareFrameFolder(profileFolder: string): () => void {
  const folder = createFrameFolder();
  const link = pageFilesFolder(profileFolder);
  rmSync(link, { recursive: true, force: true });
  mkdirSync(join(profileFolder, 'Default'), { recursive: true });
  symlinkSync(folder, link, 'junction');
  return () => removeFrameFolder(folder);
}
