/**
 * The time by which the picture advances: the caller's own clock ("realtime"), or the sound's own time while
 * a file plays, so that a stalled sound holds the picture too.
 */
export interface AudioClockSnapshot {
  readonly clockMode: 'realtime' | 'playback' | 'paused-playback';
  /** Seconds. */
  readonly time: number;
  /** Seconds since the last snapshot; never negative. */
  readonly deltaTime: number;
}

export function createAudioClock({
  readPlayback,
}: {
  readonly readPlayback: () => {
    readonly isLiveInputActive: boolean;
    readonly isPlaying: boolean;
    /** A loaded file stands somewhere after its beginning. */
    readonly isPausedMidway: boolean;
    readonly positionSeconds: number;
  };
}) {
  let mode: AudioClockSnapshot['clockMode'] = 'realtime';
  let previousElapsedTime = 0;
  let lastKnownAudioTime = 0;

  return {
    /** `elapsedTime` is the caller's own monotonic clock, in seconds. */
    read(elapsedTime: number): AudioClockSnapshot {
      const { isLiveInputActive, isPlaying, isPausedMidway, positionSeconds } = readPlayback();
      const previousMode = mode;
      const previousElapsed = previousElapsedTime;
      previousElapsedTime = elapsedTime;
      if (!isLiveInputActive && isPlaying) {
        mode = 'playback';
        const deltaTime = Math.max(0, positionSeconds - lastKnownAudioTime);
        lastKnownAudioTime = positionSeconds;
        return { clockMode: mode, time: positionSeconds, deltaTime };
      }
      if (!isLiveInputActive && isPausedMidway) {
        mode = 'paused-playback';
        return { clockMode: mode, time: lastKnownAudioTime || positionSeconds, deltaTime: 0 };
      }
      mode = 'realtime';
      const isFirst = previousMode !== 'realtime' || previousElapsed === 0;
      return { clockMode: mode, time: elapsedTime, deltaTime: isFirst ? 0 : elapsedTime - previousElapsed };
    },
    /** Playback was set to another place, from which the next step counts. */
    reposition(seconds: number): void {
      lastKnownAudioTime = seconds;
    },
    reset(): void {
      mode = 'realtime';
      previousElapsedTime = 0;
      lastKnownAudioTime = 0;
    },
  };
}
