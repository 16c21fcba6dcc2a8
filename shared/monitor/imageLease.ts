import { isRecord } from '#engine';
import {
  isPixelSize,
  isSessionId,
  normalizeProgramFrame,
  type PixelSize,
  type ProgramFrameDescriptor,
} from './programFrame';
import { normalizeUint64 } from './uint64';

/** One picture of a program frame, lent to one consumer until it gives it back. */
export interface ImageLease extends PixelSize {
  readonly program: ProgramFrameDescriptor;
  /** The generation of backings that the picture lies in. */
  readonly imageEpoch: string;
  readonly consumerEpoch: string;
  /** Rises with every picture of a generation. */
  readonly leaseId: string;
}

/** A lent picture as its producer hands it out: with the backing that holds the pixels. */
export interface MonitorImageFrame extends ImageLease {
  readonly allocationId: string;
}

export function normalizeImageLease(value: unknown, programLimits: PixelSize): ImageLease | null {
  if (!isRecord(value)) return null;
  const program = normalizeProgramFrame(value.program, programLimits);
  const imageEpoch = normalizeUint64(value.imageEpoch, true);
  const consumerEpoch = normalizeUint64(value.consumerEpoch, true);
  const leaseId = normalizeUint64(value.leaseId, true);
  if (!program || imageEpoch === null || consumerEpoch === null || leaseId === null) return null;
  const { width, height } = value as unknown as PixelSize;
  if (!isPixelSize({ width, height }, program)) return null;
  const skew = Math.abs(width * program.height - height * program.width);
  if (skew > Math.max(program.width, program.height)) return null;
  return Object.freeze({ program, imageEpoch, consumerEpoch, leaseId, width, height });
}

/** Names one lease among all of them; null for what can't be one. */
export function imageLeaseKey(lease: unknown): string | null {
  if (!isRecord(lease) || !isRecord(lease.program) || !isSessionId(lease.program.sessionId)) return null;
  const { sessionId, producerEpoch, resourceEpoch } = lease.program;
  const numbers = [producerEpoch, resourceEpoch, lease.imageEpoch, lease.consumerEpoch, lease.leaseId];
  return numbers.every((number) => normalizeUint64(number, true) !== null)
    ? [sessionId, ...numbers].join('|')
    : null;
}
