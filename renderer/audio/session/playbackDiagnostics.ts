/** The audio context's state as the session last saw it; "uninitialized" before there is a context. */
export type AudioContextStateName = AudioContextState | 'uninitialized' | 'unknown';

export interface ContextStateTransition {
  readonly from: AudioContextStateName;
  readonly to: AudioContextStateName;
  readonly atContextTimeSeconds: number;
  readonly atWallTimeMs: number;
}

/** One request to let a suspended audio context run, and what came of it. */
export interface ResumeAttempt {
  readonly reason: string;
  readonly attemptedAtContextTimeSeconds: number;
  readonly attemptedAtWallTimeMs: number;
  readonly previousAudioContextState: AudioContextStateName;
  readonly succeeded?: boolean;
  readonly nextAudioContextState?: AudioContextStateName;
  readonly errorMessage?: string;
}

/** "natural" reached its end, "premature" stopped short on a running context, "interrupted" on a halted one. */
export type PlaybackEndReason = 'natural' | 'premature' | 'interrupted' | 'stopped';

/**
 * The account of one playback, opened by its start and closed by an end reason. Fields of the start are
 * missing when playback was stopped before it had begun; fields of the end are missing while it runs.
 */
export interface PlaybackDiagnostics {
  readonly playbackSessionId: number | null;
  readonly sourceKind: string;
  readonly startedAtContextTimeSeconds?: number;
  readonly startedAtWallTimeMs: number;
  readonly offsetSeconds?: number;
  readonly durationSeconds: number;
  readonly expectedRemainingDurationSeconds?: number;
  readonly expectedEndTimeSeconds?: number;
  readonly audioContextStateAtStart?: AudioContextStateName;
  readonly latestAudioContextState: AudioContextStateName;
  /** The newest twelve. */
  readonly contextStateTransitions: readonly ContextStateTransition[];
  readonly lastContextStateChange?: ContextStateTransition | null;
  readonly lastResumeAttempt?: ResumeAttempt | null;
  readonly reason?: PlaybackEndReason;
  readonly audioContextStateAtEnd?: AudioContextStateName;
  readonly endedAtContextTimeSeconds?: number;
  readonly endedAtPlaybackTimeSeconds?: number;
  readonly actualPlayedDurationSeconds?: number;
  readonly expectedPlaybackTimeSeconds?: number;
  readonly prematureBySeconds?: number;
}

export function clonePlaybackDiagnostics(record: PlaybackDiagnostics | null): PlaybackDiagnostics | null {
  if (!record) return null;
  const transitions = record.contextStateTransitions;
  return {
    ...record,
    contextStateTransitions: Array.isArray(transitions) ? transitions.map((entry) => ({ ...entry })) : [],
    lastContextStateChange: record.lastContextStateChange ? { ...record.lastContextStateChange } : null,
    lastResumeAttempt: record.lastResumeAttempt ? { ...record.lastResumeAttempt } : null,
  };
}
