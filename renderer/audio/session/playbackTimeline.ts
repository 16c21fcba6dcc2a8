import type { AudioOutput } from './audioOutput';
import type { PlaybackStart } from './pcmAnalysis';
import type { PlaybackDiagnostics, PlaybackEndReason } from './playbackDiagnostics';
import type { PlaybackRecorder } from './playbackRecorder';
import type { SourceTracker } from './sourceTracker';
import { normalizeDuration } from './timingClock';

export interface HaltOptions {
  /** Back to the beginning, instead of staying where it is. */
  readonly rewind?: boolean;
  /** Why this is an end and not a pause. */
  readonly endReason?: PlaybackEndReason;
  /** Sound and analysis halt at one and the same frame, a little ahead. */
  readonly synchronized?: boolean;
}

/** Where the loaded source stands, whatever plays it, and what the session is told of its starts and ends. */
export function createPlaybackTimeline({
  output,
  source,
  recorder,
  onReposition,
}: {
  readonly output: AudioOutput;
  readonly source: SourceTracker;
  readonly recorder: PlaybackRecorder;
  /** The position was set, rather than reached. */
  readonly onReposition: (seconds: number) => void;
}) {
  let sourceKind = 'idle';
  let durationSeconds = 0;
  let offsetSeconds = 0;
  let start: PlaybackStart | null = null;
  let onEnded: (() => void) | null = null;

  function reposition(seconds = 0): void {
    offsetSeconds = seconds;
    onReposition(seconds);
  }

  function finish(
    reason: PlaybackEndReason,
    reachedSeconds: number,
    details: Partial<PlaybackDiagnostics> = {},
  ): void {
    recorder.finish(
      reason,
      { sourceKind, durationSeconds },
      {
        endedAtContextTimeSeconds: output.readTime(),
        endedAtPlaybackTimeSeconds: reachedSeconds,
        ...details,
      },
    );
  }

  return {
    /** Where playback starts next; while a buffer plays, where it started. */
    readOffset: () => offsetSeconds,
    readDuration: () => durationSeconds,
    describe(kind: string, duration: unknown, position = 0): void {
      sourceKind = kind;
      durationSeconds = normalizeDuration(duration);
      reposition(position);
    },
    setDuration(duration: unknown): void {
      durationSeconds = normalizeDuration(duration);
    },
    clampTime(seconds: unknown): number {
      const time = normalizeDuration(seconds);
      return durationSeconds > 0 ? Math.min(time, durationSeconds) : time;
    },
    reposition,

    /** A start counts as long as no other request has taken its place. */
    beginStart(element: HTMLMediaElement | null = null): PlaybackStart {
      start = { pending: true, element };
      return start;
    },
    cancelStart(): void {
      start = null;
    },
    readStart: () => start,

    reportStart(startTime: number, offset: number): void {
      recorder.start({ sourceKind, startTime, offsetSeconds: offset, durationSeconds });
      source.report('file-play-started');
    },
    finish,
    reportHalt(endReason?: PlaybackEndReason): void {
      if (source.read().kind !== 'file') return;
      if (endReason === 'stopped') source.report('file-stopped', { reason: endReason });
      else source.report('file-paused');
    },
    reportEnd(): void {
      source.report('file-ended', { reason: 'natural' });
      onEnded?.();
    },
    setEndedCallback(callback: (() => void) | null): void {
      onEnded = typeof callback === 'function' ? callback : null;
    },
  };
}

export type PlaybackTimeline = ReturnType<typeof createPlaybackTimeline>;
