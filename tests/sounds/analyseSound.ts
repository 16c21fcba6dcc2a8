import {
  type BoundaryMode,
  buildObservationPacket,
  buildTopologyPacket,
  CAVITY_ACOUSTIC_DEFAULTS,
  type CompleteAudioFeatureModel,
  createAdmittedAudioFeatureModel,
  createBroadbandApparatus,
  createBroadbandAudioState,
  PCM_LOAN_FRAMES,
} from '#engine';
import type { GeneratedSound } from './generatedSounds';

interface SoundAnalysisOptions {
  readonly sampleRate?: number;
  readonly boundaryMode?: BoundaryMode;
  readonly sourceGeneration?: number;
}

/**
 * The real analysis of a sound, without worker or page: a model for every 512 samples, as long as you go on asking.
 * The first model comes after 2560 samples. One second of sound takes about a tenth of a second.
 */
export function* analyseSound(
  sound: GeneratedSound,
  { sampleRate = 48000, boundaryMode = 'neumann', sourceGeneration = 1 }: SoundAnalysisOptions = {},
): Generator<CompleteAudioFeatureModel, never> {
  const cavityAcousticScale = CAVITY_ACOUSTIC_DEFAULTS;
  const configuration = {
    sourceGeneration,
    timelineRevision: 0,
    processingRevision: 0,
    sampleRate,
    channelCount: 2,
  };
  const { basis, shells } = createBroadbandApparatus({ ...configuration, boundaryMode, cavityAcousticScale });
  const state = createBroadbandAudioState({ configuration, shells, cavityAcousticScale });
  const topology = buildTopologyPacket({ basis, configuration, workerGeneration: 1, topologyRevision: 1 });
  const channels = [0, 1].map(() => new Float32Array(PCM_LOAN_FRAMES));
  let [frameId, startSample] = [0, 0];
  for (let sequence = 0; ; sequence++) {
    const first = sequence * PCM_LOAN_FRAMES;
    for (const [channel, samples] of channels.entries())
      for (let index = 0; index < PCM_LOAN_FRAMES; index++)
        samples[index] = sound((first + index) / sampleRate, channel);
    const block = { ...configuration, sequence, startSample: first, frameCount: PCM_LOAN_FRAMES, channels };
    const admission = state.accept(block);
    if (!admission.accepted) throw new Error(admission.reason);
    const snapshot = state.read();
    const observation = buildObservationPacket({ topology, snapshot, frameId: frameId + 1, startSample });
    if (!observation) continue;
    const model = createAdmittedAudioFeatureModel(observation, topology);
    if (!model) throw new Error('The analysis made an observation that its own topology refuses');
    frameId = observation.frameId;
    startSample = observation.endSample;
    yield model;
  }
}

/** The model at which a sound has arrived after some time. */
export function analyseSoundUntil(
  sound: GeneratedSound,
  seconds: number,
  options?: SoundAnalysisOptions,
): CompleteAudioFeatureModel {
  for (const model of analyseSound(sound, options))
    if (model.observation.inputEndSample >= seconds * model.topology.sampleRate) return model;
  throw new Error('A generated sound never ends');
}
