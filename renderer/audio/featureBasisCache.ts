import { type AudioFeatureBasis, createBroadbandApparatus, readErrorMessage } from '#engine';
import type { AudioFeatureConfiguration } from './audioFeatureConfiguration';

/** The one static apparatus that a page keeps ready for its renderer, whether or not anything sounds. */
interface FeatureBasisCache {
  /** Whether a basis was built; there is nothing to do while configuration and sample rate stay. */
  prepare(configuration: AudioFeatureConfiguration): boolean;
  /**
   * What sounds now is the best guess at what will sound next. A source that falls behind or begins anew so finds the
   * renderer ready, which would need seconds for another basis and back.
   */
  keep(heard: AudioFeatureBasis, configuration: AudioFeatureConfiguration): void;
  wasRequested(): boolean;
  read(configuration: AudioFeatureConfiguration): AudioFeatureBasis | null;
  readError(): string | null;
}

export function createFeatureBasisCache(readSampleRate: () => number): FeatureBasisCache {
  let basis: AudioFeatureBasis | null = null;
  let basisConfiguration: AudioFeatureConfiguration | null = null;
  let isRequested = false;
  let preparationError: string | null = null;

  return {
    prepare(configuration) {
      isRequested = true;
      try {
        const sampleRate = readSampleRate();
        if (basis?.sampleRate === sampleRate && basisConfiguration === configuration) return false;
        basis = createBroadbandApparatus({ ...configuration, sampleRate, channelCount: 2 }).basis;
        basisConfiguration = configuration;
        preparationError = null;
        return true;
      } catch (error) {
        basis = null;
        preparationError = readErrorMessage(error);
        return false;
      }
    },
    keep(heard, configuration) {
      basis = heard;
      basisConfiguration = configuration;
    },
    wasRequested: () => isRequested,
    read: (configuration) => (basisConfiguration === configuration ? basis : null),
    readError: () => preparationError,
  };
}
