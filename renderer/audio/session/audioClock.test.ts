import { expect, test } from 'vitest';
import { createAudioClock } from './audioClock';

test('the picture follows the sound while it plays, and the page otherwise', () => {
  let playback = { isLiveInputActive: false, isPlaying: false, isPausedMidway: false, positionSeconds: 0 };
  const clock = createAudioClock({ readPlayback: () => playback });
  const read = (elapsed: number, change: Partial<typeof playback> = {}) => {
    playback = { ...playback, ...change };
    const { clockMode, time, deltaTime } = clock.read(elapsed);
    return [clockMode, time, deltaTime];
  };
  expect(read(10)).toEqual(['realtime', 10, 0]);
  expect(read(10.5)).toEqual(['realtime', 10.5, 0.5]);
  expect(read(11, { isPlaying: true, positionSeconds: 0.25 })).toEqual(['playback', 0.25, 0.25]);
  expect(read(12)).toEqual(['playback', 0.25, 0]);
  // Someone sought back: the step counts from there, and never runs backwards.
  clock.reposition(0.1);
  expect(read(13, { positionSeconds: 0.125 })[2]).toBeCloseTo(0.025);
  clock.reposition(12.5);
  const paused = { isPlaying: false, isPausedMidway: true, positionSeconds: 12.5 };
  expect(read(14, paused)).toEqual(['paused-playback', 12.5, 0]);
  expect(read(15, { isLiveInputActive: true })).toEqual(['realtime', 15, 0]);
  expect(read(15.5)).toEqual(['realtime', 15.5, 0.5]);
});
