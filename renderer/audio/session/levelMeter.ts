import { disconnectNode } from './audioGraph';

const WINDOW_SAMPLES = 1024;

/** A node to measure, or a level that was measured elsewhere. */
export type LevelSource =
  | { readonly context: BaseAudioContext; readonly source: AudioNode }
  | { readonly rms: number | null }
  | null
  | undefined;

/** Reads how loud a signal is. It starts, resumes and captures nothing. */
export interface AudioLevelMeter {
  /** The root mean square of the newest samples, in the louder of two channels; null without a source. */
  readRms(): number | null;
  dispose(): void;
}

/** Listens to each channel by itself: mixed into one, a channel that is the other one inverted would be silence. */
function openChannels(context: BaseAudioContext, source: AudioNode) {
  const splitter = new ChannelSplitterNode(context, { numberOfOutputs: 2 });
  const analysers = [0, 1].map((channel) => {
    const analyser = new AnalyserNode(context, { fftSize: WINDOW_SAMPLES });
    splitter.connect(analyser, channel);
    return analyser;
  });
  source.connect(splitter);
  const samples = new Float32Array(WINDOW_SAMPLES);
  return {
    context,
    source,
    readRms: () =>
      Math.max(
        ...analysers.map((analyser) => {
          analyser.getFloatTimeDomainData(samples);
          return Math.sqrt(samples.reduce((energy, sample) => energy + sample * sample, 0) / WINDOW_SAMPLES);
        }),
      ),
    close: () => disconnectNode(source, splitter),
  };
}

export function createAudioLevelMeter(readSource: () => LevelSource): AudioLevelMeter {
  let channels: ReturnType<typeof openChannels> | null = null;
  let disposed = false;

  function release(): void {
    channels?.close();
    channels = null;
  }

  return {
    readRms() {
      if (disposed) return null;
      const level = readSource();
      if (!level || 'rms' in level || !level.source || !level.context) {
        release();
        return level && 'rms' in level && Number.isFinite(level.rms) ? level.rms : null;
      }
      if (channels?.context !== level.context || channels.source !== level.source) {
        release();
        channels = openChannels(level.context, level.source);
      }
      return channels.readRms();
    },
    dispose() {
      disposed = true;
      release();
    },
  };
}
