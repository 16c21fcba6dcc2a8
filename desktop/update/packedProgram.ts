import { closeSync, openSync, readSync } from 'node:fs';
import { basename } from 'node:path';
import type { Application } from '#shell';

const HEADER_BYTES = 4096;

/** In its first lines a packed program names the folder that it unpacks itself into; null for any other file. */
export function readUnpackedName(programPath: string): string | null {
  const header = Buffer.alloc(HEADER_BYTES);
  const file = openSync(programPath, 'r');
  try {
    readSync(file, header);
  } finally {
    closeSync(file);
  }
  return /^program="\$cache\/(\w+)"$/m.exec(header.toString('latin1'))?.[1] ?? null;
}

/**
 * Ends a start whose program has been replaced while it waited for the last one to end, as an update does it: then the
 * new one starts in its place.
 */
export function startReplacement(
  app: Pick<Application, 'exit' | 'getAppPath' | 'isPackaged' | 'relaunch'>,
  programPath = process.env.APPIMAGE,
): void {
  if (!app.isPackaged || !programPath) return;
  let name: string | null;
  try {
    name = readUnpackedName(programPath);
  } catch {
    // It has been moved away, and this is all that is left of it.
    return;
  }
  if (name === null || name === basename(app.getAppPath())) return;
  app.relaunch({ program: programPath, args: process.argv.slice(2) });
  app.exit();
}
