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
