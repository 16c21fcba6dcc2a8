import type { BroadbandApparatusConfiguration } from '../acoustics/broadbandApparatus';
import type { AudioCaptureLease } from '../contracts/audioCaptureLease';
import type { AudioFeatureObservationPacket, AudioFeatureTopologyPacket } from '../contracts/featureProtocol';
import type { PcmStreamConfigurationInput } from './audioPcmStream';
import type { AudioFeatureEpoch } from './featureEpoch';

// What a page and its feature worker say to each other. Samples go another way, on a port of their own.

/** Everything a worker must know of its one source before the first sample. */
export interface FeatureWorkerConfiguration
  extends BroadbandApparatusConfiguration,
    PcmStreamConfigurationInput {}

export interface FeatureWorkerInitMessage {
  readonly type: 'init';
  readonly protocolVersion: 3;
  readonly sourceGeneration: number;
  readonly workerGeneration: number;
  readonly configuration: FeatureWorkerConfiguration;
}

/** Hands over the port on which samples will come. */
export interface FeatureWorkerConnectPcmMessage extends AudioFeatureEpoch {
  readonly type: 'connect-pcm';
  readonly port: MessagePort;
  readonly recycleMode?: 'transfer' | 'credit';
  readonly captureLease?: AudioCaptureLease;
}

interface TopologyPacketMessage {
  readonly type: 'topology-packet';
  readonly packet: AudioFeatureTopologyPacket;
}

interface ObservationPacketMessage {
  readonly type: 'observation-packet';
  readonly packet: AudioFeatureObservationPacket;
  /** How long the worker was busy with the samples behind this observation. */
  readonly processingMs: number;
}

/** Sent only when the analysis has failed. */
interface FeatureWorkerStatusMessage {
  readonly type: 'status';
  readonly status: {
    readonly sourceGeneration: number;
    readonly workerGeneration: number;
    readonly state: 'failed';
    readonly reason: string;
  };
}

export type FeatureWorkerMessage =
  TopologyPacketMessage | ObservationPacketMessage | FeatureWorkerStatusMessage;
