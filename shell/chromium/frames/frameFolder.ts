import { existsSync, mkdirSync, readlinkSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { createPictureFolder, listPictureFolders, restorePictureFolder } from '@tessel/pictures';
import { isAlive } from '../isAlive';
import { removeSync } from '../removeSync.mjs';

/** Removes this user's folders of processes that are no more: shared memory outlives its makers. */
function clearUp(isOver: (pid: number) => boolean) {
  for (const { path, pid } of listPictureFolders()) if (pid !== null && isOver(pid)) removeWhereClosed(path);
}

let hasClearedUp = false;

/** A new folder for pictures, gone with this process at the latest. */
export function createFrameFolder(): string {
  if (!hasClearedUp) {
    clearUp((pid) => !isAlive(pid));
    process.once('exit', () => clearUp((pid) => pid === process.pid));
  }
  hasClearedUp = true;
  return createPictureFolder();
}

/** Removes a file or a folder. Windows keeps what a page still has open: that goes with its folder, or at a later start. */
export function removeWhereClosed(path: string): void {
  try {
    removeSync(path);
  } catch {
    // Or another start removes it at the same time.
  }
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
  removeSync(link);
  mkdirSync(join(profileFolder, 'Default'), { recursive: true });
  symlinkSync(folder, link, 'junction');
  return () => removeWhereClosed(folder);
}

/** Something may have removed what is shared. A browser goes on once there is a folder again, but makes none itself. */
export function restorePageFiles(filesFolder: string): void {
  if (!existsSync(filesFolder)) restorePictureFolder(readlinkSync(filesFolder));
}
