import type { AudioFeatureBasis, CompleteAudioFeatureModel } from '#engine';

/** Where feature models come from: this page's own analysis, or another page's over a mirror. */
export interface FeatureSource {
  subscribeObservations(
    onModel: (model: CompleteAudioFeatureModel) => void,
    onError?: (error: unknown) => void,
    onRevoke?: () => void,
  ): () => void;
  readLatestFeatureModel(): CompleteAudioFeatureModel | null;
  readBasis?(): AudioFeatureBasis | null;
  getStatus?(): object | null;
}
