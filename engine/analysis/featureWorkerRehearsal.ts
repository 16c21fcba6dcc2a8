import type { FeatureWorkerInitMessage } from './featureWorkerMessages';
import {
  createFeatureWorkerState,
  initializeFeatureWorker,
  processFeatureWorkerPcm,
} from './featureWorkerState';
import { PCM_LOAN_BUFFER_BYTES, PCM_LOAN_FRAMES } from './pcmPortMessages';

/** After so many blocks the code is compiled, and costs what it will cost for the rest of its life. */
const BLOCKS = 32;

/**
 * Analyses a sound that nobody hears, in the moments in which a fresh worker still waits for the real one. The first
 * blocks of a worker take up to fifty times as long as later ones; on a busy machine a live source would run out of
 * buffers over them. Answers how to stop, for when the real sound comes earlier.
 */
export function rehearseFeatureWorker(message: FeatureWorkerInitMessage): () => void {
  const { sourceGeneration, workerGeneration, configuration } = message;
  const { timelineRevision, processingRevision, sampleRate, channelCount } = configuration;
  const state = createFeatureWorkerState();
  const buffers = Array.from({ length: channelCount }, () => new ArrayBuffer(PCM_LOAN_BUFFER_BYTES));
  for (const buffer of buffers)
    new Float32Array(buffer).forEach((_, index, samples) => {
      samples[index] = Math.sin(index);
    });
  let sequence = 0;

  function step(): void {
    // Whatever may be wrong here, the real sound will tell.
    try {
      if (!state.topology) initializeFeatureWorker(state, message);
      else
        processFeatureWorkerPcm(state, {
          type: 'pcm',
          protocolVersion: 3,
          sourceGeneration,
          workerGeneration,
          timelineRevision,
          processingRevision,
          sampleRate,
          channelCount,
          slot: 0,
          sequence,
          startSample: sequence++ * PCM_LOAN_FRAMES,
          frameCount: PCM_LOAN_FRAMES,
          postSourceSilence: false,
          buffers,
        });
    } catch {
      return;
    }
    // One step at a time, so that a message never waits long.
    if (sequence < BLOCKS) timer = setTimeout(step);
  }

  let timer = setTimeout(step);
  return () => clearTimeout(timer);
}
