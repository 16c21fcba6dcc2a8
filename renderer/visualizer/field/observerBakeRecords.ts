import type { BoundaryMode } from '#engine';

/** How the observer is to take in the field at one instant of acoustic time. */
export interface ObserverBakeParameters {
  readonly boundaryMode: BoundaryMode;
  readonly volumeShape: 'sphere' | 'cube';
  readonly observationTimeSeconds: number;
  /** False while the source is paused: time is followed without moving the observer. */
  readonly observationAdvancing: boolean;
  readonly geometryExposureSeconds: number;
  /** The field holds nothing to be seen. False by default. */
  readonly isSilent?: boolean;
  /** The observer starts afresh whenever this changes. */
  readonly observationResetToken: string;
  /** What the pattern is made of: one that was left at the same moment with the same key is taken up again. */
  readonly observationPatternKey?: string;
  readonly observationCheckpointKey: string | null;
  readonly modalFieldSpectralSeedDirection: ArrayLike<number>;
  /**
   * For a GPU that cannot keep up: takes all steps since the last bake in one pass, which is nearly the same
   * while the field rests and coarser while it moves. False by default.
   */
  readonly mergeSteps?: boolean;
}

/** What a bake did; nothing when no whole step of the observer's clock had passed, or all light had faded before. */
export interface ObserverBakeResult {
  readonly baked: boolean;
  readonly reset: boolean;
  readonly advanced: boolean;
  readonly stepCount: number;
  readonly stepIndex?: number;
  readonly checkpointRestored?: boolean;
  readonly checkpointSaved?: boolean;
  readonly checkpointKey?: string | null;
}

/** Where the observer stands, for diagnostics. */
export interface ObserverStateSnapshot {
  readonly hasHistory: boolean;
  readonly stepIndex: number | null;
  readonly checkpointKey: string | null;
  readonly checkpointStepIndex: number | null;
}
