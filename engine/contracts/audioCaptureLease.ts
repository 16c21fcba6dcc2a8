import { isRecord } from './fieldChecks';

/** The identity of one grant to capture sound outside the page; everything captured under it carries it. */
export interface AudioCaptureLease {
  readonly version: 1;
  readonly leaseId: string;
}

const MAXIMUM_LEASE_ID_LENGTH = 128;

export function isAudioCaptureLease(value: unknown): value is AudioCaptureLease {
  if (!isRecord(value)) return false;
  const { version, leaseId } = value;
  return (
    version === 1 &&
    typeof leaseId === 'string' &&
    leaseId.length >= 1 &&
    leaseId.length <= MAXIMUM_LEASE_ID_LENGTH &&
    leaseId === leaseId.trim()
  );
}
