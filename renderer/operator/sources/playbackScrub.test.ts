/*
 * Checks the order in which timeline gestures reach the player, using a fake whose begin, commit
 * and cancel steps stay open until the test resolves or rejects them. Every call lands in one list
 * of strings, so an expectation covers both what was called and when.
 */
import { expect, test } from 'vitest';
import { createPlaybackScrub } from './playbackScrub';

/** A player whose steps end when the test says so. */
function openPlayer() {
  const steps: string[] = [];
  // In the order the steps were called; previews and clock repaints add nothing here, so the
  // indexes differ from those of the step list.
  const pending: { resolve: () => void; reject: (error: Error) => void }[] = [];
  const step = (name: string) => (seconds?: number) => {
    steps.push(seconds === undefined ? name : `${name} ${seconds}`);
    return new Promise<void>((resolve, reject) => pending.push({ resolve, reject }));
  };
  const scrub = createPlaybackScrub({
    readActions: () => ({
      beginScrub: step('begin'),
      previewScrub: (seconds) => void steps.push(`preview ${seconds}`),
      commitScrub: step('commit'),
      cancelScrub: step('cancel'),
    }),
    paint() {},
    paintClock: () => void steps.push('clock'),
  });
  // A timer fires only after the queued promise callbacks have run, so the scrub has gone as far
  // as it can.
  const settle = () => new Promise((resolve) => setTimeout(resolve));
  return { scrub, steps, pending, settle };
}

test('a drag seeks once, when it is released and the player has paused', async () => {
  const { scrub, steps, pending, settle } = openPlayer();
  scrub.press(1);
  scrub.change(2);
  scrub.release(3);
  await settle();
  // The preview comes first because press defers its begin to a microtask, while change calls the
  // player directly.
  expect(steps).toEqual(['preview 2', 'begin 1']);
  pending[0]!.resolve();
  await settle();
  expect(steps.at(-1)).toBe('commit 3');
  expect(scrub.isIdle()).toBe(false);
  // A failed commit still ends the gesture: the clock is repainted and the scrub is idle.
  pending[1]!.reject(new Error('gone'));
  await settle();
  expect([steps.at(-1), scrub.isIdle()]).toEqual(['clock', true]);

  // Without a drag, change commits at once. That commit stays open while the next press takes
  // over.
  scrub.change(5);
  scrub.press(6);
  scrub.cancel();
  await settle();
  pending.at(-1)!.resolve();
  await settle();
  expect(steps.slice(-3)).toEqual(['commit 5', 'begin 6', 'cancel']);
});

test('what ends after the file has gone, or fails to begin, leaves the timeline to the player', async () => {
  const { scrub, steps, pending, settle } = openPlayer();
  scrub.press(1);
  scrub.release(2);
  await settle();
  scrub.abandon();
  pending[0]!.resolve();
  await settle();
  expect(steps).toEqual(['begin 1']);

  scrub.press(1);
  await settle();
  pending[1]!.reject(new Error('no'));
  await settle();
  // The failed begin has already ended the drag, so this release commits nothing.
  scrub.release(2);
  expect([steps.at(-1), scrub.isIdle()]).toEqual(['clock', true]);
});
