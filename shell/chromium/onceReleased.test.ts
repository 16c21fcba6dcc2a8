/*
 * Tests the waiting and the asynchronous retry with the same cases, under a pretended platform.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { onceReleased, onceReleasedSync } from './onceReleased';

const { platform } = process;
/**
 * `process.platform` is read-only to assignment but can be redefined; the real value comes back
 * after each test.
 */
const runOn = (value: string) => Object.defineProperty(process, 'platform', { value });
afterEach(() => void runOn(platform));

const failure = (code: string) => Object.assign(new Error(code), { code });
/**
 * The async wrapper turns what the synchronous form throws into a rejection, so both can be
 * checked alike.
 */
const ways = [
  ['at once', async (work: () => string) => onceReleasedSync(work)],
  ['in a while', (work: () => string) => onceReleased(async () => work())],
] as const;

test.each(ways)('a file that Windows holds back is moved when it is free, %s', async (_, move) => {
  runOn('win32');
  const work = vi.fn(() => 'moved');
  // Each code fails one call in turn, and the fourth call succeeds.
  for (const code of ['EPERM', 'EACCES', 'EBUSY'])
    work.mockImplementationOnce(() => {
      throw failure(code);
    });
  expect(await move(work)).toBe('moved');
});

test.each(ways)('whatever lasts is told without a second try, %s', async (_, move) => {
  const refuse = (code: string) => {
    const work = vi.fn((): string => {
      throw failure(code);
    });
    return expect(move(work))
      .rejects.toThrow(code)
      .then(() => expect(work).toHaveBeenCalledOnce());
  };
  // ENOENT isn't a sign of a held file even on Windows, and EPERM counts as one only there.
  runOn('win32');
  await refuse('ENOENT');
  runOn('darwin');
  await refuse('EPERM');
});
