/** Whether a page analyses its own sound, or only receives feature models made elsewhere. */
export type AudioFeatureAuthorityRole = 'local-producer' | 'external-consumer';

export const AUDIO_FEATURE_AUTHORITY_ROLES = Object.freeze({
  localProducer: 'local-producer',
  externalConsumer: 'external-consumer',
} as const satisfies Record<string, AudioFeatureAuthorityRole>);
