/*
 * Keeps the account of one playback at a time as an immutable-style record that is replaced, not
 * edited, on each change. `start` opens it, the two note methods add to it while it is open, and
 * `finish` or `pause` closes it. A cloned copy is refreshed alongside the open record, so the
 * latest account can still be read once nothing is open. Context state comes from the `readState`
 * passed in, while times on the context's clock are supplied by the caller.
 */
import type { AudioOutput } from './audioOutput';
import {
  type ContextStateTransition,
  clonePlaybackDiagnostics,
  type PlaybackDiagnostics,
  type PlaybackEndReason,
  type ResumeAttempt,
} from './playbackDiagnostics';
import { readTimingClock } from './timingClock';

const MAX_TRANSITIONS = 12;

/** A record whose start is known; only `finish` makes one without. */
type OpenPlaybackDiagnostics = PlaybackDiagnostics &
  Required<
    Pick<
      PlaybackDiagnostics,
      | 'startedAtContextTimeSeconds'
      | 'offsetSeconds'
      | 'expectedRemainingDurationSeconds'
      | 'expectedEndTimeSeconds'
    >
  >;

/** Writes down how each playback went: one record from its start to its end, of which the newest is kept. */
export function createPlaybackRecorder({ readState }: { readonly readState: AudioOutput['readState'] }) {
  // Survives `reset`, so a session id is never handed out twice by the same recorder.
  let count = 0;
  let sessionId: number | null = null;
  let open: OpenPlaybackDiagnostics | null = null;
  let last: PlaybackDiagnostics | null = null;
  let endReason: PlaybackEndReason | null = null;

  function update(change: Partial<PlaybackDiagnostics>): void {
    // Notes that arrive before a start, or after a pause or an end, are dropped, so a closed
    // account can't change.
    if (!open) return;
    open = { ...open, ...change } as OpenPlaybackDiagnostics;
    last = clonePlaybackDiagnostics(open);
  }

  return {
    start({
      sourceKind,
      startTime,
      offsetSeconds,
      durationSeconds,
    }: {
      readonly sourceKind: string;
      /** The context's time at which the offset sounds. */
      readonly startTime: number;
      readonly offsetSeconds: number;
      readonly durationSeconds: number;
    }): void {
      count += 1;
      sessionId = count;
      endReason = null;
      // An offset beyond the duration leaves 0 rather than a negative rest. With a duration of
      // 180, an offset of 30 and a start time of 12.5, 150 remain and the expected end is 162.5.
      const remaining = Math.max(0, durationSeconds - offsetSeconds);
      open = {
        playbackSessionId: sessionId,
        sourceKind,
        startedAtContextTimeSeconds: startTime,
        startedAtWallTimeMs: readTimingClock(),
        offsetSeconds,
        durationSeconds,
        expectedRemainingDurationSeconds: remaining,
        expectedEndTimeSeconds: startTime + remaining,
        audioContextStateAtStart: readState(),
        latestAudioContextState: readState(),
        contextStateTransitions: [],
        lastContextStateChange: null,
        lastResumeAttempt: null,
      };
      last = clonePlaybackDiagnostics(open);
    },
    noteContextChange(change: ContextStateTransition): void {
      // Appending before slicing keeps the newest: a thirteenth transition pushes out the first.
      update({
        contextStateTransitions: [...(open?.contextStateTransitions ?? []), change].slice(-MAX_TRANSITIONS),
        lastContextStateChange: change,
        latestAudioContextState: change.to,
      });
    },
    noteResumeAttempt: (attempt: ResumeAttempt) => update({ lastResumeAttempt: attempt }),
    /** Closes the record; without an open one, it accounts for a playback that never began. */
    finish(
      reason: PlaybackEndReason,
      source: { readonly sourceKind: string; readonly durationSeconds: number },
      end: Partial<PlaybackDiagnostics>,
    ): void {
      const state = readState();
      const begun = clonePlaybackDiagnostics(open) ?? {
        playbackSessionId: sessionId,
        ...source,
        contextStateTransitions: [],
        startedAtWallTimeMs: readTimingClock(),
      };
      // Order matters: `end` overrides what the start recorded, but the state read here and the
      // reason override both.
      last = { ...begun, ...end, latestAudioContextState: state, audioContextStateAtEnd: state, reason };
      endReason = reason;
      open = null;
    },
    /** Playback halts without an end: its account stays as it stands. */
    pause(): void {
      open = null;
    },
    reset(): void {
      sessionId = null;
      endReason = null;
      open = null;
      last = null;
    },
    // Hands out the record itself, not a copy; later updates replace it, so a reference kept by
    // the caller goes stale.
    readOpen: () => open,
    read: () => clonePlaybackDiagnostics(open ?? last),
    readSessionId: () => sessionId ?? last?.playbackSessionId ?? null,
    readEndReason: () => endReason,
  };
}

export type PlaybackRecorder = ReturnType<typeof createPlaybackRecorder>;
