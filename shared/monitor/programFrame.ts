/*
 * Defines what a finished program frame looks like and turns unknown values into checked, frozen
 * descriptors. `normalizeProgramFrame` accepts a value only when every part passes, and otherwise
 * gives null instead of a repaired frame. The session and size checks also serve leases and
 * deliveries, which apply the same rules.
 */
import { isRecord } from '#engine';
import { normalizeUint64 } from './uint64';

/** A size in whole pixels. */
export interface PixelSize {
  readonly width: number;
  readonly height: number;
}

/** Which moment of the show a frame was drawn from. */
interface ProgramFrameProvenance {
  readonly renderSequence: string;
  readonly sourceGeneration: string;
  /**
   * May be "0", unlike the two numbers above, which start at 1.
   */
  readonly sourceSampleEnd: string;
}

/** One finished frame of the program, as the session that made it describes it. Numbers in text are 64 bits wide. */
export interface ProgramFrameDescriptor {
  readonly version: 1;
  readonly sessionId: string;
  /** The producer's incarnation within its session. */
  readonly producerEpoch: string;
  /** Advances whenever the producer replaces what it makes frames with, such as for another size. */
  readonly resourceEpoch: string;
  readonly frameSequence: string;
  readonly width: number;
  readonly height: number;
  readonly format: 'bgra8unorm';
  readonly primaries: 'srgb';
  readonly transfer: 'srgb';
  readonly alpha: 'opaque';
  readonly origin: 'top-left';
  readonly captureTimeNs: string;
  readonly provenance: ProgramFrameProvenance | null;
}

/** The largest program that anybody takes. */
export const MAX_PROGRAM_FRAME_SIZE: PixelSize = Object.freeze({ width: 8192, height: 8192 });

/**
 * Serves twice: as the values that a frame must have, and as the fields copied into the result.
 */
const PICTURE = {
  format: 'bgra8unorm',
  primaries: 'srgb',
  transfer: 'srgb',
  alpha: 'opaque',
  origin: 'top-left',
} as const;

/**
 * The allowed characters leave out "|", which separates the parts of lease and program keys.
 */
export function isSessionId(value: unknown): value is string {
  return typeof value === 'string' && /^[\w-]{1,128}$/.test(value);
}

/**
 * Sides run from 1 up to the limit, and never beyond 2^32 − 1 even if the limit is larger.
 * Fractions, NaN and text fail.
 */
export function isPixelSize(value: PixelSize, limits: PixelSize): boolean {
  const fits = (size: unknown, limit: number) =>
    Number.isInteger(size) && (size as number) > 0 && (size as number) <= Math.min(limit, 2 ** 32 - 1);
  return fits(value.width, limits.width) && fits(value.height, limits.height);
}

/**
 * Gives null for a missing origin and a malformed one alike; the caller has to tell them apart.
 */
function normalizeProvenance(value: unknown): ProgramFrameProvenance | null {
  if (!isRecord(value)) return null;
  const renderSequence = normalizeUint64(value.renderSequence, true);
  const sourceGeneration = normalizeUint64(value.sourceGeneration, true);
  const sourceSampleEnd = normalizeUint64(value.sourceSampleEnd);
  if (renderSequence === null || sourceGeneration === null || sourceSampleEnd === null) return null;
  return Object.freeze({ renderSequence, sourceGeneration, sourceSampleEnd });
}

export function normalizeProgramFrame(value: unknown, limits: PixelSize): ProgramFrameDescriptor | null {
  if (!isRecord(value) || value.version !== 1 || !isSessionId(value.sessionId)) return null;
  const producerEpoch = normalizeUint64(value.producerEpoch, true);
  const resourceEpoch = normalizeUint64(value.resourceEpoch, true);
  const frameSequence = normalizeUint64(value.frameSequence, true);
  const captureTimeNs = normalizeUint64(value.captureTimeNs);
  if (producerEpoch === null || resourceEpoch === null || frameSequence === null || captureTimeNs === null)
    return null;
  // The cast proves nothing about the two values; the size check below does.
  const { width, height } = value as unknown as PixelSize;
  if (!isPixelSize({ width, height }, limits)) return null;
  if (Object.entries(PICTURE).some(([field, expected]) => value[field] !== expected)) return null;
  const provenance = normalizeProvenance(value.provenance);
  // Only an explicit null may stand for no origin. An undefined or incomplete one rejects the
  // whole frame.
  if (provenance === null && value.provenance !== null) return null;
  // Built field by field, so that unknown fields of the input don't travel on.
  return Object.freeze({
    version: 1,
    sessionId: value.sessionId,
    producerEpoch,
    resourceEpoch,
    frameSequence,
    width,
    height,
    ...PICTURE,
    captureTimeNs,
    provenance,
  });
}
