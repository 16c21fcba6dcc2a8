import type { AudioFeatureObservationPacket, PacketRevisions } from '#engine';

/** The one run of one source whose observations may be shown in succession. */
type ObservationGeneration = Pick<
  PacketRevisions,
  'sourceGeneration' | 'timelineRevision' | 'processingRevision'
>;

/** Sound went by unseen: more observations waited than the history holds. */
export class ObservationHistoryOverflowError extends Error {
  override readonly name = 'ObservationHistoryOverflowError';
  readonly firstDiscardedEndSample: number;
  readonly overflowEndSample: number;

  constructor(firstDiscardedEndSample: number, overflowEndSample: number) {
    super('observation history capacity exceeded');
    this.firstDiscardedEndSample = firstDiscardedEndSample;
    this.overflowEndSample = overflowEndSample;
  }
}

/** How full a history is and how much went through it. */
export interface ObservationHistorySnapshot {
  readonly capacity: number;
  readonly queued: number;
  readonly accepted: number;
  readonly consumed: number;
  readonly highWaterMark: number;
  readonly fault: string | null;
}

export interface ObservationHistory {
  /** Whether the observation was queued; false for another generation, or for time already covered. */
  offer(observation: AudioFeatureObservationPacket): boolean;
  take(): AudioFeatureObservationPacket | null;
  /** Takes everything and hands out the newest, which then stands for those that it overtook. */
  takeNewest(): { readonly observation: AudioFeatureObservationPacket; readonly overtaken: number } | null;
  read(): ObservationHistorySnapshot;
}

/**
 * Observations that wait to be shown, oldest first, each handed out once. It never drops one in silence: when
 * it overflows it stays failed, and its owner starts over with a new one.
 */
export function createObservationHistory({
  generation,
  capacity,
}: {
  generation: ObservationGeneration;
  capacity: number;
}): ObservationHistory {
  const { sourceGeneration, timelineRevision, processingRevision } = generation;
  const isCount = (value: number, least: number) => Number.isSafeInteger(value) && value >= least;
  if (
    !isCount(capacity, 1) ||
    !isCount(sourceGeneration, 1) ||
    !isCount(timelineRevision, 0) ||
    !isCount(processingRevision, 0)
  ) {
    throw new RangeError('observation history requires a generation and bounded capacity');
  }

  const ring: (AudioFeatureObservationPacket | null)[] = new Array(capacity).fill(null);
  let head = 0;
  let queued = 0;
  let accepted = 0;
  let consumed = 0;
  let highWaterMark = 0;
  let lastEndSample = -1;
  let fault: ObservationHistoryOverflowError | null = null;

  function take() {
    if (fault) throw fault;
    if (queued === 0) return null;
    const observation = ring[head]!;
    ring[head] = null;
    head = (head + 1) % capacity;
    queued--;
    consumed++;
    return observation;
  }

  return {
    offer(observation) {
      if (fault) throw fault;
      if (
        observation.sourceGeneration !== sourceGeneration ||
        observation.timelineRevision !== timelineRevision ||
        observation.processingRevision !== processingRevision
      ) {
        return false;
      }
      const { endSample } = observation;
      if (!isCount(endSample, 0)) throw new RangeError('invalid observation cursor');
      if (endSample <= lastEndSample) return false;
      if (queued === capacity) {
        fault = new ObservationHistoryOverflowError(ring[head]!.endSample, endSample);
        throw fault;
      }
      ring[(head + queued) % capacity] = observation;
      queued++;
      accepted++;
      highWaterMark = Math.max(highWaterMark, queued);
      lastEndSample = endSample;
      return true;
    },
    take,
    takeNewest() {
      const overtaken = Math.max(queued - 1, 0);
      for (let skipped = 0; skipped < overtaken; skipped++) take();
      const observation = take();
      return observation && { observation, overtaken };
    },
    read: () => ({
      capacity,
      queued,
      accepted,
      consumed,
      highWaterMark,
      fault: fault?.message ?? null,
    }),
  };
}
