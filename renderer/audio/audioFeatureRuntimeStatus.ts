import type { AudioFeatureAuthorityRole, FeaturePacketJoinerStatus } from '#engine';

export type AudioFeatureRuntimeState = 'idle' | 'starting' | 'ready' | 'failed' | 'terminated';

/** How far the current input has come, from being armed to ringing out. */
export type AudioFeatureRuntimePhase =
  'idle' | 'armed' | 'running' | 'draining' | 'pausing' | 'paused' | 'faulted';

/** How the analysis of this page's sound is doing, with the reason of its last change of state. */
export interface AudioFeatureRuntimeStatus extends FeaturePacketJoinerStatus {
  readonly state: AudioFeatureRuntimeState;
  readonly reason: string;
  readonly phase: AudioFeatureRuntimePhase;
  readonly authorityRole: AudioFeatureAuthorityRole;
  readonly sourceBootstrapCount: number;
  readonly workerProcessingMs: number | null;
  readonly observerNotificationFailure: string | null;
  readonly inputCleanupError: string | null;
  readonly basisPreparationError: string | null;
  readonly latestObservationAgeMs: number | null;
  readonly latestObservationStale: boolean;
  readonly latestObservationTimeSeconds: number | null;
  readonly naturalRingdownActive: boolean;
  readonly renderAuthorityRevoked: boolean;
}

/** Tells subscribers that everything they hold of the analysis is void, and why. */
export interface FeatureRevocationNotice {
  readonly reason: string;
  readonly sourceGeneration: number;
}
