// Stands in for the GPU memory that programs share: pictures that several processes read lie in files. Whoever needs
// one makes it here, hears here that it is gone, and makes it anew. See README.md.
import {
  constants,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmdirSync,
  statfsSync,
  statSync,
  truncateSync,
  unlinkSync,
} from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';

/** A folder of pictures that this user has made, in whichever process. */
interface PictureFolder {
  readonly path: string;
  /** Null for one of another container, whose process ids mean nothing here. */
  readonly pid: number | null;
}

function isRoomy(folder: string) {
  try {
    const { blocks, bsize } = statfsSync(folder);
    return blocks * bsize >= 2 ** 29;
  } catch {
    return false;
  }
}

/**
 * Shared memory, or where that is missing or small (64 MB in some containers) a folder of files, which systems keep in
 * memory just as well. Macs and Windows clear their temporary folders of what nobody has read for some days, in use or
 * not. One place for all: pages get pictures as links, and a link can't leave its file system.
 */
const PLACE =
  ['/dev/shm', join(homedir(), 'Library/Caches'), process.env.LOCALAPPDATA ?? ''].find(isRoomy) ?? tmpdir();

function readIdSpace(): number {
  try {
    return statSync('/proc/self/ns/pid').ino;
  } catch {
    return 0;
  }
}
/** Whose process ids are meant: containers have their own, and may share folders. */
export const ID_SPACE = readIdSpace();

/**
 * Windows has no folder in memory, and would write each picture to the disk within a second: it is asked to keep
 * short-lived files in memory while there is room.
 */
const NEW_PICTURE =
  process.platform === 'win32' ? constants.O_CREAT | constants.O_EXCL | constants.O_RDWR | 0x1000 : 'wx+';

const NO_ROOM = `There is no room left for pictures in ${PLACE}: make some.`;
const FAULTS: Readonly<Record<string, string>> = {
  ENOSPC: NO_ROOM,
  EDQUOT: NO_ROOM,
  ENOENT: 'Something has removed pictures that were in use: they are made anew.',
};

/** People read it where the picture would be. */
export function explainPictureFault(error: unknown): Error {
  const { code = '' } = error as NodeJS.ErrnoException;
  return FAULTS[code] ? new Error(FAULTS[code]) : (error as Error);
}

/** A new folder that only this user can open. Its name tells whose process it belongs to. */
export function createPictureFolder(): string {
  try {
    return mkdtempSync(join(PLACE, `tessel-frames-${process.pid}-${ID_SPACE}-`));
  } catch (error) {
    throw explainPictureFault(error);
  }
}

/**
 * Null for what somebody else can change: everybody can put something here under any name, and lead whoever uses or
 * removes it through a link, to anywhere.
 */
function readFolder(path: string): PictureFolder | null {
  const [, pid, idSpace] = /^tessel-frames-(\d+)-(\d+)-\w+$/.exec(basename(path)) ?? [];
  if (pid === undefined || dirname(path) !== PLACE) return null;
  const status = lstatSync(path, { throwIfNoEntry: false });
  if (!status?.isDirectory()) return null;
  const isOwn = status.uid === process.getuid?.() && (status.mode & 0o77) === 0;
  if (process.platform !== 'win32' && !isOwn) return null;
  return { path, pid: Number(idSpace) === ID_SPACE ? Number(pid) : null };
}

export const isPictureFolder = (path: string): boolean => readFolder(path) !== null;

export const listPictureFolders = (): PictureFolder[] =>
  readdirSync(PLACE).flatMap((name) => readFolder(join(PLACE, name)) ?? []);

/** Makes a folder anew, under its own name, that something has removed while it was in use. */
export function restorePictureFolder(path: string): void {
  if (!isPictureFolder(path)) mkdirSync(path, { mode: 0o700 });
}

/** Writes all of it, or fails: a disk that is nearly full takes less than it is given, without an error. */
export async function writePicture(file: FileHandle, bytes: Uint8Array, start = 0): Promise<void> {
  try {
    for (let written = 0; written < bytes.length; ) {
      const { bytesWritten } = await file.write(bytes, written, bytes.length - written, start + written);
      written += bytesWritten;
    }
  } catch (error) {
    throw explainPictureFault(error);
  }
}

/** Makes a black picture, with all the room that it will need. Fails where the folder is gone. */
export async function createPicture(path: string, size: number): Promise<FileHandle> {
  const file = await open(path, NEW_PICTURE, 0o600).catch((error) => {
    throw explainPictureFault(error);
  });
  try {
    await writePicture(file, new Uint8Array(size));
    return file;
  } catch (error) {
    await file.close();
    removePicture(path);
    throw error;
  }
}

/** Whether a picture is still there, with all its bytes: whoever finds none makes another one. */
export const hasPicture = (path: string, size = 0): boolean =>
  (statSync(path, { throwIfNoEntry: false })?.size ?? -1) >= size;

/** Whether another picture fits there. Where none does, browsers refuse to keep even the smallest file. */
export function hasRoomForPictures(): boolean {
  const { bavail, bsize } = statfsSync(PLACE);
  return bavail * bsize >= 2 ** 24;
}

/** Gives the memory back at once, also while others hold it open. Windows then keeps the empty file. */
export function removePicture(path: string): void {
  try {
    truncateSync(path);
    unlinkSync(path);
  } catch {
    // It is gone already, or goes with its folder.
  }
}

export function removePictureFolder(folder: string): void {
  try {
    for (const name of readdirSync(folder)) removePicture(join(folder, name));
    rmdirSync(folder);
  } catch {
    // It is gone already. What Windows keeps, the next start of the shell clears.
  }
}
