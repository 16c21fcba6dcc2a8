export interface AudioFeatureRuntimeSettings {
  /** How far an input's own clock may run on without a new observation before the picture is void. */
  readonly staleObservationTimeoutMs: number;
}

const DEFAULT_AUDIO_FEATURE_RUNTIME_SETTINGS: AudioFeatureRuntimeSettings = Object.freeze({
  staleObservationTimeoutMs: 96,
});

const SHORTEST_STALE_TIMEOUT_MS = 32;

export function normalizeAudioFeatureRuntimeSettings({
  staleObservationTimeoutMs = DEFAULT_AUDIO_FEATURE_RUNTIME_SETTINGS.staleObservationTimeoutMs,
}: Partial<AudioFeatureRuntimeSettings> = {}): AudioFeatureRuntimeSettings {
  if (!Number.isFinite(staleObservationTimeoutMs) || staleObservationTimeoutMs < SHORTEST_STALE_TIMEOUT_MS)
    throw new RangeError('Observation stall timeout must be at least 32 ms');
  return Object.freeze({ staleObservationTimeoutMs });
}
