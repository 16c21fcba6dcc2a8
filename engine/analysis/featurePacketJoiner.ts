/*
 * Pairs topology packets with observation packets of the same epoch and revision and publishes
 * each pair as a model. An observation for the current topology goes straight to admission, while
 * one for a later revision waits until its topology arrives. Topology revisions and published
 * frame numbers only rise within an epoch, and a newer epoch starts both afresh. Refusals are
 * returned as reasons and counted; only `setEpoch` and the creation of a joiner throw, when given
 * an invalid or older epoch.
 */
import { createAdmittedAudioFeatureModel } from '../contracts/featureAdmission';
import type {
  AudioFeatureObservationPacket,
  AudioFeatureTopologyPacket,
  CompleteAudioFeatureModel,
} from '../contracts/featureProtocol';
import { FEATURE_PROTOCOL_VERSION } from '../contracts/featureProtocol';
import {
  isAudioFeatureObservationPacket,
  isAudioFeatureTopologyPacket,
} from '../contracts/featureValidation';
import { isPositiveProtocolInteger, isRecord } from '../contracts/fieldChecks';
import type { AudioFeatureEpoch } from './featureEpoch';
import { compareEpochs, EPOCH_KEYS, epochOf } from './featureEpoch';

type FeaturePacketRejection =
  | 'generation-mismatch'
  | 'invalid-topology-shape'
  | 'non-increasing-topology-revision'
  | 'invalid-held-observation'
  | 'non-monotonic-frame'
  | 'older-observation-revision'
  | 'observation-topology-shape-mismatch'
  | 'invalid-observation-shape'
  | 'superseded-future-observation';

/** What became of a packet: it completed a model, waits for its other half, or was turned away. */
export type FeaturePacketJoinResult =
  | { readonly accepted: true; readonly published: true; readonly model: CompleteAudioFeatureModel }
  | {
      readonly accepted: true;
      readonly published: false;
      readonly reason: 'awaiting-observation' | 'awaiting-topology';
    }
  | { readonly accepted: false; readonly published: false; readonly reason: FeaturePacketRejection };

/** Where a joiner stands in its epoch. */
export interface FeaturePacketJoinerStatus extends AudioFeatureEpoch {
  readonly revoked: boolean;
  /**
   * Zero while there is no topology.
   */
  readonly topologyRevision: number;
  readonly latestAcceptedFrameId: number;
  readonly heldFutureTopologyRevision: number;
  /**
   * Runs on across epochs and `clear`, and includes held observations that a newer topology has
   * overtaken.
   */
  readonly rejectedPacketCount: number;
  readonly hasCompleteModel: boolean;
}

/**
 * The gate between a feature worker and the page: it admits the packets of one epoch as complete, immutable
 * models. Once cleared, nothing but a newer epoch opens it again.
 */
interface AudioFeaturePacketJoiner {
  setEpoch(record: Partial<AudioFeatureEpoch>): boolean;
  acceptTopology(packet: unknown): FeaturePacketJoinResult;
  acceptObservation(packet: unknown): FeaturePacketJoinResult;
  readLatestModel(): CompleteAudioFeatureModel | null;
  clear(): void;
  getStatus(): FeaturePacketJoinerStatus;
}

export function createAudioFeaturePacketJoiner(
  record?: Partial<AudioFeatureEpoch>,
): AudioFeaturePacketJoiner {
  let epoch = epochOf(record);
  let revoked = false;
  let topology: AudioFeatureTopologyPacket | null = null;
  // At most one observation, for a revision above that of the current topology.
  let held: AudioFeatureObservationPacket | null = null;
  let latestModel: CompleteAudioFeatureModel | null = null;
  let latestAcceptedFrameId = 0;
  let rejectedPacketCount = 0;

  function dropPackets(): void {
    topology = null;
    held = null;
    latestModel = null;
  }

  // Proves no more than a record with the right protocol version and epoch; the shape is left to
  // the later checks. After `clear` it fails for each packet, which is what keeps the joiner
  // closed.
  function matchesEpoch(packet: unknown): packet is Record<string, unknown> {
    return (
      !revoked &&
      isRecord(packet) &&
      packet.protocolVersion === FEATURE_PROTOCOL_VERSION &&
      EPOCH_KEYS.every((key) => packet[key] === epoch[key])
    );
  }

  function reject(reason: FeaturePacketRejection): FeaturePacketJoinResult {
    rejectedPacketCount += 1;
    return { accepted: false, published: false, reason };
  }

  // The frame number advances only when admission succeeds, so a refused frame can be sent again
  // under the same number. The caller picks the refusal, because the same failure has a different
  // name for a held packet.
  function publish(
    observation: AudioFeatureObservationPacket,
    refusal: FeaturePacketRejection,
  ): FeaturePacketJoinResult {
    const model = createAdmittedAudioFeatureModel(observation, topology);
    if (!model) return reject(refusal);
    latestAcceptedFrameId = observation.frameId;
    latestModel = model;
    return { accepted: true, published: true, model };
  }

  return {
    setEpoch(next) {
      const nextEpoch = epochOf(next);
      const order = compareEpochs(nextEpoch, epoch);
      // An equal epoch returns before `revoked` is reset; otherwise repeating the current epoch
      // would reopen a cleared joiner.
      if (order === 0) return false;
      if (order < 0) throw new RangeError('audio feature epoch cannot move backward');
      epoch = nextEpoch;
      revoked = false;
      latestAcceptedFrameId = 0;
      dropPackets();
      return true;
    },

    acceptTopology(packet) {
      if (!matchesEpoch(packet)) return reject('generation-mismatch');
      if (!isAudioFeatureTopologyPacket(packet)) return reject('invalid-topology-shape');
      if (topology && packet.topologyRevision <= topology.topologyRevision)
        return reject('non-increasing-topology-revision');
      // Freezes the packet passed in, not a copy, so the sender can no longer reassign its fields.
      topology = Object.freeze(packet);
      // The last model was built on the previous topology, so readers get null until an
      // observation for this one is admitted.
      latestModel = null;
      // The dropped packet is counted, but the result tells only of the topology that arrived.
      if (held && held.topologyRevision < packet.topologyRevision) {
        held = null;
        rejectedPacketCount += 1;
      }
      if (held?.topologyRevision === packet.topologyRevision) {
        // The waiting place is emptied before admission, so a bad observation cannot remain in it.
        const observation = held;
        held = null;
        // Frames may have been published while this one waited: with frame 5 held for revision 2
        // and frame 6 published on revision 1, topology 2 finds 5 too old. The refusal concerns
        // the observation; the new topology is already installed.
        if (observation.frameId <= latestAcceptedFrameId) return reject('invalid-held-observation');
        return publish(observation, 'invalid-held-observation');
      }
      return { accepted: true, published: false, reason: 'awaiting-observation' };
    },

    acceptObservation(packet) {
      if (!matchesEpoch(packet)) return reject('generation-mismatch');
      // The full test comes later, and only once: admission makes it for all but the held packets.
      const observation = packet as unknown as AudioFeatureObservationPacket;
      if (!isPositiveProtocolInteger(observation.frameId) || observation.frameId <= latestAcceptedFrameId)
        return reject('non-monotonic-frame');
      const currentRevision = topology?.topologyRevision ?? 0;
      // A revision that is not a number fails both this comparison and the next, and so ends at
      // the shape check.
      if (observation.topologyRevision < currentRevision) return reject('older-observation-revision');
      if (observation.topologyRevision === currentRevision)
        return publish(observation, 'observation-topology-shape-mismatch');
      // A held packet is checked in full now, so that a malformed one cannot push out a good one.
      if (!isAudioFeatureObservationPacket(observation)) return reject('invalid-observation-shape');
      // The higher revision wins, then the higher frame. Against a held frame 5 for revision 3,
      // frame 6 for the same revision replaces it, while a second frame 5 does not.
      const isSuperseded =
        held !== null &&
        (observation.topologyRevision < held.topologyRevision ||
          (observation.topologyRevision === held.topologyRevision && observation.frameId <= held.frameId));
      if (isSuperseded) return reject('superseded-future-observation');
      // An observation replaced here is not counted as rejected.
      held = Object.freeze(observation);
      return { accepted: true, published: false, reason: 'awaiting-topology' };
    },

    readLatestModel: () => latestModel,

    clear() {
      // The epoch and the last frame number are kept, so a later `setEpoch` still has something to
      // compare with.
      dropPackets();
      revoked = true;
    },

    getStatus: () => ({
      ...epoch,
      revoked,
      topologyRevision: topology?.topologyRevision ?? 0,
      latestAcceptedFrameId,
      heldFutureTopologyRevision: held?.topologyRevision ?? 0,
      rejectedPacketCount,
      hasCompleteModel: latestModel !== null,
    }),
  };
}
