import type {
  AudioFeatureBasis,
  AudioFeatureObservationPacket,
  AudioFeatureTopologyPacket,
  CompleteAudioFeatureModel,
} from './featureProtocol';
import { REVISION_KEYS } from './featureProtocol';
import { isAudioFeatureObservationPacket, isAudioFeatureTopologyPacket } from './featureValidation';
import { isRecord } from './fieldChecks';

const ENERGY_TOLERANCE = 1e-12;

/**
 * Which topology each observation was admitted with. Keyed by the object itself, so that a copy, or a packet
 * from another thread, never passes for one that was tested here.
 */
export const admittedTopologies = new WeakMap<AudioFeatureObservationPacket, AudioFeatureTopologyPacket>();

const admittedPackets = new WeakSet<object>();

/** Whether this very topology or observation was tested whole in this thread already. */
export const isAdmittedPacket = (packet: unknown): boolean => isRecord(packet) && admittedPackets.has(packet);

/** The energy of the moving cavity as the source couples to it; a shell counts once for each of its families. */
export function sourceWeightedEnergy(
  basis: AudioFeatureBasis,
  pressureMoments: Float64Array,
  velocityMoments: Float64Array,
): number {
  let energy = 0;
  for (let family = 0; family < basis.familyCount; family++) {
    const diagonal = basis.familyShells[family]! * (basis.shellCount + 1);
    const overlap = basis.sourceOverlaps[family]!;
    energy += overlap * overlap * (pressureMoments[diagonal]! + velocityMoments[diagonal]!);
  }
  return energy;
}

export function audioFeatureObservationMatchesTopology(observation: unknown, topology: unknown): boolean {
  if (!isAudioFeatureObservationPacket(observation) || !isAudioFeatureTopologyPacket(topology)) return false;
  if (REVISION_KEYS.some((key) => observation[key] !== topology[key])) return false;
  const { shellCount, channelCount } = topology;
  const { frameSize, hopSize } = topology.spectrum;
  const { frameEndSample, inputSpectrum } = observation.spectrum;
  if (observation.pressure.length !== shellCount * channelCount) return false;
  if (observation.pressureMoments.length !== shellCount ** 2) return false;
  if (inputSpectrum.length !== 2 * channelCount * (frameSize / 2 + 1)) return false;
  if (frameEndSample % hopSize !== 0 || observation.endSample - frameEndSample >= hopSize) return false;

  const energy = sourceWeightedEnergy(topology, observation.pressureMoments, observation.velocityMoments);
  const stated = observation.normalizationEnergy;
  return (
    Number.isFinite(energy) &&
    energy >= 0 &&
    Math.abs(energy - stated) <= ENERGY_TOLERANCE * Math.max(energy, stated)
  );
}

export function isCompleteAudioFeatureModel(value: unknown): value is CompleteAudioFeatureModel {
  return isRecord(value) && audioFeatureObservationMatchesTopology(value.observation, value.topology);
}

/** Joins a pair that belongs together into an immutable model, and remembers that it passed; null otherwise. */
export function createAdmittedAudioFeatureModel(
  observation: AudioFeatureObservationPacket,
  topology: AudioFeatureTopologyPacket | null,
): CompleteAudioFeatureModel | null {
  const model = { observation, topology };
  if (!isCompleteAudioFeatureModel(model)) return null;
  Object.freeze(model.topology);
  Object.freeze(model.observation);
  admittedTopologies.set(model.observation, model.topology);
  admittedPackets.add(model.observation).add(model.topology);
  return Object.freeze(model);
}
