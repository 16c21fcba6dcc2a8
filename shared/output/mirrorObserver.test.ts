/*
 * Checks that a missing, throwing or rejecting observer yields the fallback instead of an error.
 */
import { expect, test } from 'vitest';
import { notifyMirrorObserver, readMirrorObserver } from './mirrorObserver';

test('an observer that throws or rejects, now or later, never reaches whoever tells it', async () => {
  const throws = () => {
    throw new Error('broken');
  };
  const rejects = async () => throws();
  for (const observer of [null, undefined, throws, rejects]) {
    notifyMirrorObserver(observer);
    expect(await readMirrorObserver(observer, 'nothing')).toBe('nothing');
  }
  // Nothing is awaited here: a plain answer must come back directly, not wrapped in a promise.
  expect(readMirrorObserver((left: number, right: number) => left + right, null, 2, 3)).toBe(5);
});
