/** The wall condition of the cavity: "neumann" walls are rigid, "dirichlet" walls release the pressure. */
export type BoundaryMode = 'neumann' | 'dirichlet';

/** Where a PCM stream stands in its source; "draining" means that the source has ended and silence follows. */
type PcmSourcePhase = 'running' | 'paused' | 'draining';

export const FEATURE_PROTOCOL_VERSION = 3;

/** The identity of every feature packet: which source, worker, timeline, settings and topology it is about. */
export interface PacketRevisions {
  readonly protocolVersion: 3;
  readonly sourceGeneration: number;
  readonly workerGeneration: number;
  readonly timelineRevision: number;
  readonly processingRevision: number;
  readonly topologyRevision: number;
}

/** An observation belongs to a topology only when all of these are equal in both. */
export const REVISION_KEYS = Object.freeze([
  'sourceGeneration',
  'workerGeneration',
  'timelineRevision',
  'processingRevision',
  'topologyRevision',
] as const);

/**
 * How the response spectrum of a worker epoch is made: the frame it covers, and each shell's exact
 * one-sample step, six numbers a shell (f00, f01, f10, f11, b0, b1): next state = F·(pressure, velocity) + b·x.
 */
export interface AudioFeatureBasisSpectrum {
  readonly representation: 'finite-response-window-v1';
  readonly frameSize: number;
  readonly hopSize: number;
  readonly transitions: Float64Array;
}

/**
 * What stays fixed while one source is analysed: the cavity's mode families, grouped in shells of one
 * natural frequency each, and how strongly the source drives them.
 */
export interface AudioFeatureBasis {
  readonly basisConvention: 'rectangular-permutation-v1';
  readonly boundaryMode: BoundaryMode;
  readonly sampleRate: number;
  readonly channelCount: number;
  readonly exposureSeconds: number;
  readonly familyCount: number;
  readonly shellCount: number;
  /** Three mode indices a family, u ≤ v ≤ w. */
  readonly familyIndices: Uint16Array;
  readonly familyShells: Uint16Array;
  readonly sourceOverlaps: Float64Array;
  readonly naturalFrequenciesHz: Float64Array;
  readonly qualityFactors: Float64Array;
  readonly spectrum: AudioFeatureBasisSpectrum;
}

/** The basis as one worker published it, once in its life. */
export interface AudioFeatureTopologyPacket extends AudioFeatureBasis, PacketRevisions {}

/** From which the renderer rebuilds the response spectrum of the frame that ended last. */
export interface AudioFeatureObservationSpectrum {
  readonly frameEndSample: number;
  /** Channel after channel, bins 0 … frameSize / 2, real and imaginary part of each. */
  readonly inputSpectrum: Float64Array;
  /** By how much each shell's pressure and velocity changed over the frame, channel after channel. */
  readonly boundaryDelta: Float64Array;
}

/**
 * The state of the sounding cavity at one instant of its own time: pressure and velocity of every shell on
 * every channel, and their recent second moments between shells. Channel-major, and the moments row-major.
 */
export interface AudioFeatureObservationPacket extends PacketRevisions {
  readonly frameId: number;
  readonly startSample: number;
  readonly endSample: number;
  readonly inputEndSample: number;
  readonly preparationDelayFrames: number;
  readonly sourcePhase: PcmSourcePhase;
  readonly pressure: Float64Array;
  readonly velocity: Float64Array;
  readonly pressureMoments: Float64Array;
  readonly velocityMoments: Float64Array;
  readonly normalizationEnergy: number;
  readonly spectrum: AudioFeatureObservationSpectrum;
}

/** An observation together with the topology that gives it its meaning. */
export interface CompleteAudioFeatureModel {
  readonly observation: AudioFeatureObservationPacket;
  readonly topology: AudioFeatureTopologyPacket;
}
