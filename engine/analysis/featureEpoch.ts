import { isPositiveProtocolInteger, nonnegativeInteger } from '../contracts/fieldChecks';

/** One uninterrupted run of analysis: one source, one worker, one timeline, one set of settings. */
export interface AudioFeatureEpoch {
  readonly sourceGeneration: number;
  readonly workerGeneration: number;
  readonly timelineRevision: number;
  readonly processingRevision: number;
}

/** In the order in which two epochs are compared: the first field that differs decides which is newer. */
export const EPOCH_KEYS = Object.freeze([
  'sourceGeneration',
  'workerGeneration',
  'timelineRevision',
  'processingRevision',
] as const satisfies (keyof AudioFeatureEpoch)[]);

/** Reads the epoch that a record carries among its other fields; absent fields take their lowest values. */
export function epochOf(record: Partial<AudioFeatureEpoch> = {}): AudioFeatureEpoch {
  const { sourceGeneration = 1, workerGeneration = 0, timelineRevision = 0, processingRevision = 0 } = record;
  const revisions = [workerGeneration, timelineRevision, processingRevision];
  if (!isPositiveProtocolInteger(sourceGeneration) || !revisions.every(nonnegativeInteger))
    throw new RangeError('invalid audio feature epoch');
  return { sourceGeneration, workerGeneration, timelineRevision, processingRevision };
}

/** Negative when `left` is the older epoch, positive when it is the newer one, zero when they are one. */
export function compareEpochs(left: AudioFeatureEpoch, right: AudioFeatureEpoch): number {
  const key = EPOCH_KEYS.find((candidate) => left[candidate] !== right[candidate]);
  return key ? left[key] - right[key] : 0;
}
