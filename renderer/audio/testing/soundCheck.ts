import type { AudioFeatureRuntime } from '../audioFeatureRuntime';
import { createAudioSession } from '../session/audioSession';
import { type AnalysedAudio, createAnalysisRecorder } from './analysisRecorder';
import { type HeardAudio, plugInAudioDevice } from './heardAudio';

/** A session on an audio device of its own, with an analysis that records what it gets. */
export function openSoundCheck(sampleRate = 48000) {
  const device = plugInAudioDevice({ sampleRate });
  let analysis!: ReturnType<typeof createAnalysisRecorder>;
  const session = createAudioSession({
    createFeatureRuntime(_, { audioSession } = {}) {
      analysis = createAnalysisRecorder(audioSession!);
      return analysis as unknown as AudioFeatureRuntime;
    },
  });
  return {
    device,
    session,
    analysis,
    async close(): Promise<void> {
      await session.dispose();
      analysis.dispose();
      await device.unplug();
    },
  };
}

/** The analysed samples of the source itself, one after the other, without the silence that follows it. */
export function joinBlocks({ blocks }: AnalysedAudio): number[][] {
  const sounding = blocks.filter((block) => !block.postSourceSilence);
  return [0, 1].map((channel) => sounding.flatMap((block) => [...block.channels[channel]!]));
}

/** The frames at which the analysis got something else than the speakers. */
export function findDifferences({ blocks }: AnalysedAudio, heard: HeardAudio): number[] {
  return blocks.flatMap(({ channels, contextFrame }) => {
    const first = contextFrame! - heard.firstFrame;
    return channels.flatMap((samples, channel) =>
      [...samples.keys()]
        .filter((index) => first + index < heard.nextFrame - heard.firstFrame)
        .filter((index) => samples[index] !== heard.channels[channel]![first + index])
        .map((index) => contextFrame! + index),
    );
  });
}
