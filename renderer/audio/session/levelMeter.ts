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
  /** The root mean square of the newest samples, mixed down to one channel; null without a source. */
  readRms(): number | null;
  dispose(): void;
}

export function createAudioLevelMeter(readSource: () => LevelSource): AudioLevelMeter {
  const samples = new Float32Array(WINDOW_SAMPLES);
  let analyser: AnalyserNode | null = null;
  let measured: AudioNode | null = null;
  let disposed = false;

  function release(): void {
    if (measured && analyser) disconnectNode(measured, analyser);
    measured = null;
    analyser = null;
  }

  return {
    readRms() {
      if (disposed) return null;
      const level = readSource();
      if (!level || 'rms' in level || !level.source || !level.context) {
        release();
        return level && 'rms' in level && Number.isFinite(level.rms) ? level.rms : null;
      }
      if (!analyser || analyser.context !== level.context || measured !== level.source) {
        release();
        analyser = new AnalyserNode(level.context, { fftSize: WINDOW_SAMPLES });
        measured = level.source;
        measured.connect(analyser);
      }
      analyser.getFloatTimeDomainData(samples);
      let energy = 0;
      for (const sample of samples) energy += sample * sample;
      return Math.sqrt(energy / WINDOW_SAMPLES);
    },
    dispose() {
      disposed = true;
      release();
    },
  };
}
