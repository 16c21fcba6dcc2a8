/*
 * Keeps the analysis of one epoch and turns blocks and lifecycle events into observation packets.
 * Initialisation has to come first: until then blocks are refused and events answer null. An
 * accepted block goes into the acoustic state and then through observe, which publishes only when
 * the response has passed the last published sample, whereas a pause or an end publishes without
 * that condition. Each observation starts where the previous one ended. The functions change the
 * state object they are given, so a host and a rehearsal can each work on their own.
 */
import { createBroadbandApparatus, DEFAULT_EXPOSURE_SECONDS } from '../acoustics/broadbandApparatus';
import type { AudioFeatureObservationPacket, AudioFeatureTopologyPacket } from '../contracts/featureProtocol';
import { FEATURE_PROTOCOL_VERSION } from '../contracts/featureProtocol';
import type { BroadbandAudioState } from './broadbandAudioState';
import { createBroadbandAudioState } from './broadbandAudioState';
import type { AudioFeatureEpoch } from './featureEpoch';
import { compareEpochs, EPOCH_KEYS } from './featureEpoch';
import { buildObservationPacket, buildTopologyPacket } from './featurePacketCodec';
import type { FeatureWorkerInitMessage } from './featureWorkerMessages';
import type { PcmAdmissionResult, PcmLifecycleEvent, PcmLoanMessage } from './pcmPortMessages';
import { PCM_LOAN_BUFFER_BYTES, PCM_LOAN_FRAMES } from './pcmPortMessages';

/** The analysis of one worker: its epoch, the sounding cavity, and how much of it has been published. */
export interface FeatureWorkerState {
  /**
   * Null until the first successful initialisation, which sets it together with the topology.
   */
  acoustic: BroadbandAudioState | null;
  topology: AudioFeatureTopologyPacket | null;
  sourceGeneration: number;
  workerGeneration: number;
  timelineRevision: number;
  processingRevision: number;
  /**
   * The number of the last published observation; 0 means none yet, so the first one is 1.
   */
  frameId: number;
  /**
   * The end of the last observation and the start of the next.
   */
  publishedEndSample: number;
  /**
   * Counts blocks that were taken in, also those that led to no observation.
   */
  acceptedBlocks: number;
  /**
   * Carried over from epoch to epoch, while the other counters start again at 0.
   */
  topologyPublishCount: number;
  observationPublishCount: number;
  /**
   * This and the next two fields are absent until initialisation copies them in with the stream.
   */
  sampleRate?: number;
  channelCount?: number;
  startSample?: number;
}

export function createFeatureWorkerState(): FeatureWorkerState {
  return {
    acoustic: null,
    topology: null,
    sourceGeneration: 0,
    workerGeneration: 0,
    timelineRevision: 0,
    processingRevision: 0,
    frameId: 0,
    publishedEndSample: 0,
    acceptedBlocks: 0,
    topologyPublishCount: 0,
    observationPublishCount: 0,
  };
}

/** Builds the apparatus of a newer epoch and answers its topology; null for an epoch that is not newer. */
export function initializeFeatureWorker(
  state: FeatureWorkerState,
  message: FeatureWorkerInitMessage,
): AudioFeatureTopologyPacket | null {
  if (message.protocolVersion !== FEATURE_PROTOCOL_VERSION)
    throw new TypeError('Unsupported audio feature protocol');
  const { sourceGeneration, workerGeneration, configuration } = message;
  const { timelineRevision, processingRevision, sampleRate, channelCount, cavityAcousticScale } =
    configuration;
  const epoch: AudioFeatureEpoch = {
    sourceGeneration,
    workerGeneration,
    timelineRevision,
    processingRevision,
  };
  // The first epoch is taken whatever its numbers, since there is no apparatus yet. Later an equal
  // or older one leaves the running analysis untouched.
  if (state.acoustic && !(compareEpochs(epoch, state) > 0)) return null;

  const stream = { ...epoch, sampleRate, channelCount, startSample: 0 };
  const exposureSeconds = configuration.exposureSeconds ?? DEFAULT_EXPOSURE_SECONDS;
  const { basis, shells } = createBroadbandApparatus({ ...configuration, sampleRate, channelCount });
  const acoustic = createBroadbandAudioState({
    configuration: stream,
    shells,
    exposureSeconds,
    cavityAcousticScale,
  });
  const topology = buildTopologyPacket({
    basis,
    configuration: stream,
    workerGeneration,
    topologyRevision: 1,
  });
  // Comes after everything that can throw, so a configuration that can't be built leaves the
  // previous epoch whole.
  Object.assign(state, stream, {
    acoustic,
    topology,
    frameId: 0,
    publishedEndSample: 0,
    acceptedBlocks: 0,
    topologyPublishCount: state.topologyPublishCount + 1,
    observationPublishCount: 0,
  });
  return topology;
}

/**
 * Asks for equality in every key of the epoch, so a record from a newer epoch is as foreign as one
 * from an older.
 */
export function belongsToEpoch(state: FeatureWorkerState, record: AudioFeatureEpoch): boolean {
  return EPOCH_KEYS.every((key) => record[key] === state[key]);
}

/** Publishes the present state of the cavity, unless it has not moved since the last time and need not be told. */
function observe(state: FeatureWorkerState, mustHaveMoved: boolean): AudioFeatureObservationPacket | null {
  const { acoustic, topology, publishedEndSample } = state;
  if (!acoustic || !topology) return null;
  const snapshot = acoustic.read();
  // With 512 published, a response at 512 gives nothing and one at 612 goes out. A missing
  // response counts as 0, so a block may be accepted without an observation.
  if (mustHaveMoved && !((snapshot.response?.sampleIndex ?? 0) > publishedEndSample)) return null;
  const observation = buildObservationPacket({
    topology,
    snapshot,
    frameId: state.frameId + 1,
    startSample: publishedEndSample,
  });
  // Without a packet the counters stay as they are, which keeps frame numbers and sample ranges
  // free of gaps.
  if (!observation) return null;
  state.frameId = observation.frameId;
  state.publishedEndSample = observation.endSample;
  state.observationPublishCount += 1;
  return observation;
}

/** Tells of a change of phase: also a cavity that stands where it stood is worth an observation then. */
export function publishObservation(state: FeatureWorkerState): AudioFeatureObservationPacket | null {
  return observe(state, false);
}

function readChannels({ frameCount, buffers }: PcmLoanMessage, channelCount: number): Float32Array[] {
  // Each channel needs a buffer of its own and of the full loan size, even when the block is
  // shorter. The set finds a buffer that is used twice.
  const isValid =
    Number.isSafeInteger(frameCount) &&
    frameCount >= 1 &&
    frameCount <= PCM_LOAN_FRAMES &&
    Array.isArray(buffers) &&
    buffers.length === channelCount &&
    new Set(buffers).size === channelCount &&
    buffers.every((buffer) => buffer instanceof ArrayBuffer && buffer.byteLength === PCM_LOAN_BUFFER_BYTES);
  if (!isValid) throw new TypeError('Invalid PCM loan layout');
  // Views on the loaned memory, not copies. With a frameCount of 100 each covers the first 400
  // bytes, and what lies behind them is never read.
  return buffers.map((buffer) => new Float32Array(buffer, 0, frameCount));
}

/** What became of a loan, and the observation it led to, if any. */
interface ProcessedLoan {
  readonly admission: PcmAdmissionResult;
  readonly observation: AudioFeatureObservationPacket | null;
}

export function processFeatureWorkerPcm(state: FeatureWorkerState, loan: PcmLoanMessage): ProcessedLoan {
  const { acoustic, topology } = state;
  // A foreign block is refused without invalidating anything here; that is left to the caller.
  const isCurrent = loan.protocolVersion === FEATURE_PROTOCOL_VERSION && belongsToEpoch(state, loan);
  if (!acoustic || !topology || !isCurrent)
    return { admission: { accepted: false, reason: 'generation-mismatch' }, observation: null };
  try {
    const channels = readChannels(loan, topology.channelCount);
    const admission = acoustic.accept({ ...loan, channels });
    if (!admission.accepted) return { admission, observation: null };
    state.acceptedBlocks += 1;
    return { admission, observation: observe(state, true) };
  } catch (error) {
    // An error may have struck halfway through a block, so the stream can't go on from here. It is
    // thrown again so that the caller can report it.
    acoustic.invalidate('processing-failed');
    throw error;
  }
}

export function processFeatureWorkerLifecycle(
  state: FeatureWorkerState,
  event: PcmLifecycleEvent,
): AudioFeatureObservationPacket | null {
  const { acoustic } = state;
  // An event from another epoch is passed over in silence, unlike a block, which gets a refusal.
  if (!acoustic || !belongsToEpoch(state, event)) return null;
  switch (event.type) {
    case 'paused':
      acoustic.pause();
      return publishObservation(state);
    case 'resumed':
      acoustic.resume(event);
      // The pause has already published this position, so the next observation comes with a block
      // or with the end.
      return null;
    case 'ended': {
      const admission = acoustic.end(event);
      // Turns a refused end into an exception. After one block an end that names sequence 5 fails
      // this way, with end-cursor-mismatch.
      if (!admission.accepted) throw new Error(admission.reason);
      return publishObservation(state);
    }
    case 'fault':
      acoustic.invalidate(event.reason ?? undefined);
      return null;
    default:
      // A started event would land here too; the host filters it out beforehand.
      throw new TypeError('Unsupported v3 audio feature event');
  }
}
