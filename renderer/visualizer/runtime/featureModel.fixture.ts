import type {
  AudioFeatureObservationPacket,
  AudioFeatureTopologyPacket,
  CompleteAudioFeatureModel,
} from '#engine';

const revisions = {
  protocolVersion: 3,
  sourceGeneration: 1,
  workerGeneration: 1,
  timelineRevision: 0,
  processingRevision: 0,
  topologyRevision: 1,
} as const;

/** The smallest cavity that passes for one: two families in two shells, frames of eight samples. */
export const createTopologyFixture = (
  change: Partial<AudioFeatureTopologyPacket> = {},
): AudioFeatureTopologyPacket =>
  Object.freeze({
    ...revisions,
    basisConvention: 'rectangular-permutation-v1',
    boundaryMode: 'neumann',
    sampleRate: 48000,
    channelCount: 1,
    exposureSeconds: 0.05,
    familyCount: 2,
    shellCount: 2,
    familyIndices: Uint16Array.of(0, 0, 2, 0, 2, 2),
    familyShells: Uint16Array.of(0, 1),
    sourceOverlaps: Float64Array.of(1, 0.5),
    naturalFrequenciesHz: Float64Array.of(240, 340),
    qualityFactors: Float64Array.of(20, 20),
    spectrum: Object.freeze({
      representation: 'finite-response-window-v1',
      frameSize: 8,
      hopSize: 4,
      transitions: Float64Array.of(0.9, 0.01, -0.01, 0.9, 1, 0, 0.9, 0.02, -0.02, 0.9, 1, 0),
    }),
    ...change,
  });

/** A sound of the given energy; its revisions follow the topology unless changed. */
export const createModelFixture = (
  change: Partial<AudioFeatureObservationPacket> = {},
  topology: AudioFeatureTopologyPacket = createTopologyFixture(),
): CompleteAudioFeatureModel => {
  const endSample = change.endSample ?? 512;
  const energy = change.normalizationEnergy ?? 0.04;
  const observation: AudioFeatureObservationPacket = Object.freeze({
    protocolVersion: 3,
    sourceGeneration: topology.sourceGeneration,
    workerGeneration: topology.workerGeneration,
    timelineRevision: topology.timelineRevision,
    processingRevision: topology.processingRevision,
    topologyRevision: topology.topologyRevision,
    frameId: 1,
    startSample: 0,
    endSample,
    inputEndSample: endSample,
    preparationDelayFrames: 0,
    sourcePhase: 'running',
    pressure: Float64Array.of(0.1, 0.1),
    velocity: Float64Array.of(0.1, 0.1),
    pressureMoments: Float64Array.of(energy, 0, 0, 0),
    velocityMoments: Float64Array.of(0, 0, 0, 0),
    normalizationEnergy: energy,
    spectrum: Object.freeze({
      frameEndSample: endSample - (endSample % 4),
      inputSpectrum: new Float64Array(10),
      boundaryDelta: new Float64Array(4),
    }),
    ...change,
  });
  return Object.freeze({ topology, observation });
};
