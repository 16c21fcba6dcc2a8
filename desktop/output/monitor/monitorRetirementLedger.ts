/*
 * Tracks generations of picture memory by id and open reads by lease key, and hands native
 * backings to releaseBacking once nothing holds them. A generation passes through reserve,
 * markRequested and register; after that, reads are opened by admit and closed by
 * settleCompletedRead. It leaves after both retire and confirmProducerDone, in either order, or
 * through confirmNoAllocation if nothing was made. The calls that can unblock a release end in
 * collect, which does the freeing for all of them. Owners and consumers are compared as objects,
 * so callers must pass the same instance throughout.
 */
import { randomUUID } from 'node:crypto';
import {
  type ImageLease,
  imageLeaseKey,
  type MonitorResources,
  normalizeImageLease,
  normalizeUint64,
  type PixelSize,
} from '#shared';

/** Three backings of a generation exist at a time: one is drawn, one is shown, one is on its way. */
const BACKINGS = 3;
/** The one that is shown, and the one that takes its place. */
const GENERATIONS = 2;
/**
 * Limit for width and height in pixels. At 8192 by 8192 one backing takes 268,435,456 bytes at
 * four bytes per pixel, and the three of a generation 805,306,368.
 */
const MAX_SIZE = 8192;

/** One backing as its owner registers it. */
interface LedgerBacking<NativeId> extends PixelSize {
  readonly allocationId: string;
  readonly nativeId: NativeId;
  /**
   * Null stands for an unknown size: it passes registration, but the snapshot then gives no
   * allocation total for the generation.
   */
  readonly allocationBytes: number | null;
}

/** Whose pictures a generation holds. */
interface LedgerOwner {
  readonly sessionId: string;
  readonly producerEpoch: string;
  readonly programSize: PixelSize;
}

/** Who reads pictures, by an epoch of its own. */
interface LedgerConsumer {
  readonly epoch: string;
}

/**
 * Decides when a generation's memory may be given back: it is out of use, its producer no longer writes to it, and
 * nobody reads from it. Operations refuse with false or null, and name a generation together with its owner.
 */
export interface MonitorRetirementLedger<
  Owner extends LedgerOwner,
  Consumer extends LedgerConsumer,
  NativeId,
> {
  hasCapacity(): boolean;
  /** From now on, only this consumer's reads are admitted. */
  activateConsumer(consumer: Consumer): boolean;
  deactivateConsumer(consumer: Consumer): void;
  reserve(wanted: PixelSize & { readonly owner: Owner }): (PixelSize & { readonly id: string }) | null;
  markRequested(id: string, owner: Owner): boolean;
  register(
    id: string,
    owner: Owner,
    made: { readonly imageEpoch: string; readonly backings: readonly LedgerBacking<NativeId>[] },
  ): boolean;
  /** Admits one read, of a backing that nobody else reads. */
  admit(id: string, owner: Owner, lease: ImageLease, allocationId: string, consumer: Consumer): boolean;
  settleCompletedRead(lease: ImageLease, consumer: Consumer): boolean;
  /** Nobody knows whether this read has ended: its backing stays until it is known. */
  quarantineRead(lease: ImageLease, consumer: Consumer): boolean;
  retire(id: string, owner: Owner): boolean;
  confirmProducerDone(id: string, owner: Owner): boolean;
  /** The producer has made nothing for this reservation. */
  confirmNoAllocation(id: string, owner: Owner): boolean;
  snapshot(): MonitorResources;
}

interface Generation<Owner, NativeId> extends PixelSize {
  readonly id: string;
  readonly owner: Owner;
  /**
   * While this is 'requested', the producer may have made backings that the ledger hasn't been
   * told about, so collect leaves the generation alone.
   */
  handoff: 'reserved' | 'requested' | 'registered';
  retiring: boolean;
  producerDone: boolean;
  imageEpoch: string | null;
  /**
   * Highest lease id admitted so far. After 5, another 5 or a late 4 is refused and 6 passes;
   * starting from zero, an id of 0 is never admitted.
   */
  lastLease: bigint;
  /**
   * The read field holds the key of the open entry in reads, or null when the backing is free.
   * Both must change together.
   */
  readonly backings: Map<string, { readonly backing: LedgerBacking<NativeId>; read: string | null }>;
}

const isSize = (size: number) => Number.isInteger(size) && size >= 1 && size <= MAX_SIZE;
const areUnique = (values: readonly unknown[]) => new Set(values).size === values.length;

export function createMonitorRetirementLedger<
  Owner extends LedgerOwner,
  Consumer extends LedgerConsumer,
  NativeId = string,
>({
  releaseBacking,
  makeId = randomUUID,
}: {
  readonly releaseBacking: (nativeId: NativeId) => void;
  readonly makeId?: () => string;
}): MonitorRetirementLedger<Owner, Consumer, NativeId> {
  const generations = new Map<string, Generation<Owner, NativeId>>();
  const reads = new Map<
    string,
    {
      readonly generation: Generation<Owner, NativeId>;
      readonly allocationId: string;
      readonly consumer: Consumer;
      readonly lease: ImageLease;
      quarantined: boolean;
    }
  >();
  let activeConsumer: Consumer | null = null;

  // An unknown id and a wrong owner look the same to the caller: null.
  const find = (id: string, owner: Owner) => {
    const generation = generations.get(id);
    return generation?.owner === owner ? generation : null;
  };
  const readOf = (lease: ImageLease, consumer: Consumer) => {
    const read = reads.get(imageLeaseKey(lease) ?? '');
    return read?.consumer === consumer ? read : null;
  };

  // Frees backing by backing. If one of three is still being read, the other two are released now,
  // but the generation keeps its place until the last read settles and a later pass removes it.
  function collect() {
    for (const [id, generation] of generations) {
      const { retiring, producerDone, handoff, backings } = generation;
      if (!retiring || !producerDone || handoff === 'requested') continue;
      for (const [allocationId, { backing, read }] of backings) {
        if (read !== null) continue;
        // The entry goes before the release, so a failing or re-entrant releaseBacking can't lead
        // to the same backing being released twice.
        backings.delete(allocationId);
        releaseBacking(backing.nativeId);
      }
      if (backings.size === 0) generations.delete(id);
    }
  }

  function isUsable(
    { allocationId, nativeId, allocationBytes, ...size }: LedgerBacking<NativeId>,
    like: PixelSize,
  ) {
    const hasSize = size.width === like.width && size.height === like.height;
    // A known size must hold at least four bytes per pixel: 1920 by 1080 needs 8,294,400. More is
    // accepted, as rows may be padded.
    const hasBytes =
      allocationBytes === null ||
      (Number.isInteger(allocationBytes) && allocationBytes >= size.width * size.height * 4);
    return normalizeUint64(allocationId, true) !== null && (nativeId ?? null) !== null && hasSize && hasBytes;
  }

  return {
    hasCapacity: () => generations.size < GENERATIONS,
    activateConsumer(consumer) {
      // A refused epoch leaves the earlier consumer active.
      if (normalizeUint64(consumer.epoch, true) === null) return false;
      activeConsumer = consumer;
      return true;
    },
    deactivateConsumer(consumer) {
      // The comparison keeps a late call for a replaced consumer from switching off its successor.
      // Reads that are already open stay and can still be settled.
      if (activeConsumer === consumer) activeConsumer = null;
    },
    reserve({ owner, width, height }) {
      if (!owner || !isSize(width) || !isSize(height)) throw new TypeError('Invalid monitor reservation');
      // Generations that are retiring count as well until their last backing is released, so null
      // here means trying again later, whereas a bad size throws.
      if (generations.size >= GENERATIONS) return null;
      const id = makeId();
      if (generations.has(id)) throw new Error('Duplicate monitor reservation identity');
      generations.set(id, {
        id,
        owner,
        width,
        height,
        handoff: 'reserved',
        retiring: false,
        producerDone: false,
        imageEpoch: null,
        lastLease: 0n,
        backings: new Map(),
      });
      return Object.freeze({ id, width, height });
    },
    markRequested(id, owner) {
      const generation = find(id, owner);
      if (generation?.handoff !== 'reserved' || generation.retiring) return false;
      generation.handoff = 'requested';
      return true;
    },
    register(id, owner, { imageEpoch, backings }) {
      const generation = find(id, owner);
      // A refusal changes nothing: the handoff stays 'requested', the native ids remain the
      // caller's to release, and confirmNoAllocation is still possible.
      if (generation?.handoff !== 'requested' || normalizeUint64(imageEpoch, true) === null) return false;
      if (backings.length !== BACKINGS || !backings.every((backing) => isUsable(backing, generation)))
        return false;
      if (!areUnique(backings.map(({ allocationId }) => allocationId))) return false;
      if (!areUnique(backings.map(({ nativeId }) => nativeId))) return false;
      generation.handoff = 'registered';
      generation.imageEpoch = imageEpoch;
      for (const backing of backings) generation.backings.set(backing.allocationId, { backing, read: null });
      // If the generation was retired and its producer confirmed done during the request, its new
      // backings are released right here, and the answer is still true.
      collect();
      return true;
    },
    admit(id, owner, value, allocationId, consumer) {
      const generation = find(id, owner);
      if (!generation || generation.retiring || generation.producerDone) return false;
      if (generation.handoff !== 'registered' || consumer !== activeConsumer) return false;
      const lease = normalizeImageLease(value, owner.programSize);
      const slot = generation.backings.get(allocationId);
      if (!lease || !slot || slot.read !== null) return false;
      const { program } = lease;
      const isOurs =
        lease.imageEpoch === generation.imageEpoch &&
        lease.consumerEpoch === consumer.epoch &&
        program.sessionId === owner.sessionId &&
        program.producerEpoch === owner.producerEpoch &&
        lease.width === generation.width &&
        lease.height === generation.height;
      const key = imageLeaseKey(lease)!;
      // All checks precede the first change, so a refused lease uses up neither its id nor the
      // slot.
      if (!isOurs || BigInt(lease.leaseId) <= generation.lastLease || reads.has(key)) return false;
      reads.set(key, { generation, allocationId, consumer, lease, quarantined: false });
      generation.lastLease = BigInt(lease.leaseId);
      slot.read = key;
      return true;
    },
    settleCompletedRead(lease, consumer) {
      const read = readOf(lease, consumer);
      if (!read) return false;
      reads.delete(imageLeaseKey(lease)!);
      // The slot must still exist, because collect never removes a backing with an open read. A
      // quarantined read is settled in the same way.
      read.generation.backings.get(read.allocationId)!.read = null;
      collect();
      return true;
    },
    quarantineRead(lease, consumer) {
      const read = readOf(lease, consumer);
      // The mark itself holds nothing back, since the open read already does. It shows in the
      // snapshot, where the reconciler uses it to tell whether a retiring generation can still
      // make room.
      if (read) read.quarantined = true;
      return read !== null;
    },
    retire(id, owner) {
      const generation = find(id, owner);
      if (!generation) return false;
      // New reads are refused from here on, while open ones run to their end.
      generation.retiring = true;
      collect();
      return true;
    },
    confirmProducerDone(id, owner) {
      const generation = find(id, owner);
      if (!generation) return false;
      generation.producerDone = true;
      collect();
      return true;
    },
    confirmNoAllocation(id, owner) {
      const generation = find(id, owner);
      if (!generation || generation.handoff === 'registered') return false;
      // Leaving 'requested' lifts the block in collect. With no backings and both flags set, the
      // generation is removed at once and its place is free. A registered one is refused above
      // because it does hold backings.
      generation.handoff = 'reserved';
      generation.retiring = generation.producerDone = true;
      collect();
      return true;
    },
    snapshot() {
      const outstanding = [...reads.values()];
      return {
        generations: [...generations.values()].map((generation) => {
          const { id, width, height, handoff, retiring, producerDone, imageEpoch, backings } = generation;
          // Per backing. At 1920 by 1080 with two backings left, payloadBytes is 16,588,800, while
          // reservedPayloadBytes stays at 24,883,200 for all three.
          const bytes = width * height * 4;
          const isRegistered = handoff === 'registered';
          const sizes = [...backings.values()].map(({ backing }) => backing.allocationBytes);
          return {
            id,
            width,
            height,
            handoff,
            retiring,
            producerDone,
            imageEpoch,
            slots: backings.size,
            payloadBytes: isRegistered ? backings.size * bytes : null,
            reservedPayloadBytes: BACKINGS * bytes,
            allocationBytes:
              isRegistered && sizes.every((size) => size !== null)
                ? sizes.reduce((sum, size) => sum + size, 0)
                : null,
          };
        }),
        outstandingReads: outstanding.length,
        outstandingReadLeases: outstanding.map(({ generation, allocationId, lease, quarantined }) => ({
          reservationId: generation.id,
          allocationId,
          lease: structuredClone(lease),
          quarantined,
        })),
        quarantinedReads: outstanding.filter(({ quarantined }) => quarantined).length,
      };
    },
  };
}
