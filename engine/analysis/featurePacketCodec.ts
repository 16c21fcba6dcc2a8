/*
 * Assembles the two kinds of packet that carry analysis results: a topology packet with the basis,
 * and observation packets that refer to it by revision. The topology has to be built first,
 * because an observation takes its worker generation and topology revision from it and needs it to
 * compute its energy. Both are validated before they are returned, so a malformed packet throws
 * here instead of reaching a receiver.
 */
import { sourceWeightedEnergy } from '../contracts/featureAdmission';
import type {
  AudioFeatureBasis,
  AudioFeatureObservationPacket,
  AudioFeatureTopologyPacket,
} from '../contracts/featureProtocol';
import { FEATURE_PROTOCOL_VERSION } from '../contracts/featureProtocol';
import {
  isAudioFeatureObservationPacket,
  isAudioFeatureTopologyPacket,
} from '../contracts/featureValidation';
import type { PcmStreamIdentity } from './audioPcmStream';
import type { BroadbandAudioSnapshot } from './broadbandAudioState';

export function buildTopologyPacket({
  basis,
  configuration,
  workerGeneration,
  topologyRevision,
}: {
  readonly basis: AudioFeatureBasis;
  readonly configuration: PcmStreamIdentity;
  readonly workerGeneration: number;
  readonly topologyRevision: number;
}): AudioFeatureTopologyPacket {
  // The basis is spread first, so the identity fields below win over any of the same name.
  const packet: AudioFeatureTopologyPacket = {
    ...basis,
    protocolVersion: FEATURE_PROTOCOL_VERSION,
    sourceGeneration: configuration.sourceGeneration,
    workerGeneration,
    timelineRevision: configuration.timelineRevision,
    processingRevision: configuration.processingRevision,
    topologyRevision,
  };
  if (!isAudioFeatureTopologyPacket(packet)) throw new TypeError('Invalid v3 topology packet');
  // The freeze is shallow: fields cannot be reassigned, but the contents of the basis arrays
  // remain writable.
  return Object.freeze(packet);
}

/** Puts a snapshot into a packet, which takes over its arrays; null when the cavity has not moved yet. */
export function buildObservationPacket({
  topology,
  snapshot,
  frameId,
  startSample,
}: {
  readonly topology: AudioFeatureTopologyPacket;
  readonly snapshot: BroadbandAudioSnapshot;
  readonly frameId: number;
  readonly startSample: number;
}): AudioFeatureObservationPacket | null {
  const { response, phase } = snapshot;
  // Zero response samples count as no response, and the caller must be ready for null.
  if (!response || response.sampleIndex === 0) return null;
  const { pressure, velocity, pressureMoments, velocityMoments } = response;
  const { frameEndSample, inputSpectrum, boundaryDelta } = response.spectral;
  // Source, timeline and processing revisions come from the snapshot, not from the topology, so
  // the two must belong to one epoch for a receiver to match them. `endSample` says how far the
  // response has come, `inputEndSample` how far the input was processed.
  const packet: AudioFeatureObservationPacket = {
    protocolVersion: FEATURE_PROTOCOL_VERSION,
    sourceGeneration: snapshot.sourceGeneration,
    workerGeneration: topology.workerGeneration,
    timelineRevision: snapshot.timelineRevision,
    processingRevision: snapshot.processingRevision,
    topologyRevision: topology.topologyRevision,
    frameId,
    startSample,
    endSample: response.sampleIndex,
    inputEndSample: snapshot.processedFrames,
    preparationDelayFrames: snapshot.preparation.delayFrames,
    // A stream that is processing, or broken, gives no snapshot with a response.
    sourcePhase: phase as AudioFeatureObservationPacket['sourcePhase'],
    pressure,
    velocity,
    pressureMoments,
    velocityMoments,
    normalizationEnergy: sourceWeightedEnergy(topology, pressureMoments, velocityMoments),
    spectrum: { frameEndSample, inputSpectrum, boundaryDelta },
  };
  if (!isAudioFeatureObservationPacket(packet)) throw new TypeError('Invalid v3 observation packet');
  return Object.freeze(packet);
}
