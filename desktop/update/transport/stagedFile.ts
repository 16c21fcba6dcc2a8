import { type BigIntStats, constants, lstatSync } from 'node:fs';
import { lstat, open } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { createFailure } from '../codedFailure';
import type { NativeArtifact } from '../release/nativeTarget';
import { hashDescriptor } from './hashDescriptor';

/** One file on this disk in one state: a copy of it, or the same file written again, is another. */
export interface StagedFileIdentity {
  readonly dev: string;
  readonly ino: string;
  readonly size: string;
  readonly mtimeNs: string;
  readonly ctimeNs: string;
  /** In base64. */
  readonly sha512: string;
}

const IDENTIFYING = ['dev', 'ino', 'size', 'mtimeNs', 'ctimeNs'] as const;

const invalid = () => createFailure('update-staged-file-invalid');

function requireIdentity(status: BigIntStats, identity: StagedFileIdentity) {
  const isSame = IDENTIFYING.every((name) => String(status[name]) === identity[name]);
  if (!status.isFile() || status.nlink !== 1n || !isSame) throw invalid();
}

/** Whether the file is still the one that was verified, without reading it. */
export function requireSameFile(path: string, identity: StagedFileIdentity): void {
  let status: BigIntStats;
  try {
    status = lstatSync(path, { bigint: true });
  } catch {
    throw invalid();
  }
  requireIdentity(status, identity);
}

/** Reads the whole file, and fails unless it is the installer that the maker has signed, at rest and nobody's link. */
export async function verifyFileBytes(
  path: string,
  { size, sha512 }: Pick<NativeArtifact, 'size' | 'sha512'>,
  signal: AbortSignal,
  known?: StagedFileIdentity,
): Promise<StagedFileIdentity> {
  try {
    if (!isAbsolute(path)) throw invalid();
    const status = await lstat(path, { bigint: true });
    if (!status.isFile() || status.nlink !== 1n || status.size !== BigInt(size)) throw invalid();
    const file = await open(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
    try {
      const [dev, ino, length, mtimeNs, ctimeNs] = IDENTIFYING.map((name) => String(status[name]));
      const identity =
        known ??
        Object.freeze({
          dev: dev!,
          ino: ino!,
          size: length!,
          mtimeNs: mtimeNs!,
          ctimeNs: ctimeNs!,
          sha512,
        });
      requireIdentity(await file.stat({ bigint: true }), identity);
      if ((await hashDescriptor(file.fd, size, signal)) !== sha512) throw invalid();
      requireIdentity(await file.stat({ bigint: true }), identity);
      requireIdentity(await lstat(path, { bigint: true }), identity);
      return identity;
    } finally {
      await file.close();
    }
  } catch {
    throw signal.aborted ? createFailure('update-transport-obsolete') : invalid();
  }
}
