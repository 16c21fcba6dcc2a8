import { randomUUID } from 'node:crypto';
import * as fs from 'node:fs';
import { dirname } from 'node:path';
import { onceReleasedSync, removeSync } from '#shell';
import { createFailure, readFailureCode } from './codedFailure';
import { requireValue } from './release/metadataDocument';
import { digestPattern, matches, objectFields, targetIdPattern } from './release/metadataFields';

/** One build of one version, as no other is. */
export interface ReleaseIdentity {
  readonly version: string;
  readonly gitSha: string;
  readonly buildId: string;
}

/** What an installation leaves on disk for the next start, which tells people how it ended. It starts nothing. */
export interface DesktopUpdateAttemptRecord {
  readonly schemaVersion: 1;
  readonly attemptId: string;
  readonly source: ReleaseIdentity;
  readonly target: ReleaseIdentity;
  readonly targetId: string;
  readonly descriptorHash: string;
  readonly phase: (typeof PHASES)[number];
  readonly errorCode: string | null;
  readonly recoveryRelaunchRequested: boolean;
}

/** How the last installation ended, as the build that runs now can tell. */
export interface UpdateReconciliation {
  readonly outcome: 'none' | 'arrived' | 'failed' | 'indeterminate' | 'in-progress';
  readonly reason: string | null;
  readonly suppressAutomaticNativeWork: boolean;
}

const PHASES = ['prepared', 'handoff-requested', 'failed', 'reconciled'] as const;
const RECORD_LIMIT = 16_384;

const VERSION = /^\d+\.\d+\.\d+(?:-[0-9A-Za-z.-]+)?(?:\+[0-9A-Za-z.-]+)?$/;

export function releaseIdentity(value: unknown): ReleaseIdentity {
  try {
    const { version, gitSha, buildId } = objectFields(value, ['version', 'gitSha', 'buildId']);
    requireValue(matches(VERSION, version) && version.length <= 128, 'version');
    requireValue(matches(/^[0-9a-f]{40}$/, gitSha) && matches(/^\d+\.\d+$/, buildId), 'build');
    return { version, gitSha, buildId };
  } catch {
    throw createFailure('update-build-identity-invalid');
  }
}

export const sameRelease = (left: ReleaseIdentity, right: ReleaseIdentity) =>
  left.version === right.version && left.gitSha === right.gitSha && left.buildId === right.buildId;

/** Gives the record back, or fails with "update-attempt-record-invalid". */
function validRecord(value: unknown): DesktopUpdateAttemptRecord {
  try {
    const record = objectFields(value, [
      'schemaVersion',
      'attemptId',
      'source',
      'target',
      'targetId',
      'descriptorHash',
      'phase',
      'errorCode',
      'recoveryRelaunchRequested',
    ]);
    releaseIdentity(record.source);
    releaseIdentity(record.target);
    requireValue(
      record.schemaVersion === 1 &&
        matches(/^[0-9a-f-]{36}$/, record.attemptId) &&
        matches(targetIdPattern, record.targetId) &&
        matches(digestPattern, record.descriptorHash) &&
        (PHASES as readonly unknown[]).includes(record.phase) &&
        (record.errorCode === null || matches(/^update-[a-z-]{1,80}$/, record.errorCode)) &&
        typeof record.recoveryRelaunchRequested === 'boolean',
      'record',
    );
    return value as DesktopUpdateAttemptRecord;
  } catch {
    throw createFailure('update-attempt-record-invalid');
  }
}

/** Null: there has been no attempt. */
export function readAttemptRecord(path: string, fsImpl = fs): DesktopUpdateAttemptRecord | null {
  try {
    if (fsImpl.statSync(path).size > RECORD_LIMIT) throw createFailure('update-attempt-record-invalid');
    return validRecord(JSON.parse(fsImpl.readFileSync(path, 'utf8')));
  } catch (error) {
    if (readFailureCode(error) === 'ENOENT') return null;
    throw createFailure('update-attempt-record-invalid');
  }
}

/** Blocks until the record is on the disk: what follows may end this process. */
export function writeAttemptRecord(path: string, record: DesktopUpdateAttemptRecord, fsImpl = fs): void {
  validRecord(record);
  fsImpl.mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  const temporary = `${path}.${randomUUID()}.tmp`;
  try {
    fsImpl.writeFileSync(temporary, `${JSON.stringify(record)}\n`, { flag: 'wx', mode: 0o600, flush: true });
    onceReleasedSync(() => fsImpl.renameSync(temporary, path));
  } finally {
    onceReleasedSync(() => removeSync(temporary));
  }
}
