import { afterEach, expect, test, vi } from 'vitest';
import { createQuitSequence } from './quitSequence';

afterEach(() => vi.restoreAllMocks());

/** An application that ends as soon as a request to quit isn't held back. */
function runningApplication({ consent = async () => true, dispose = async () => {} } = {}) {
  const log: string[] = [];
  let ended = () => {};
  const end = new Promise<void>((resolve) => (ended = resolve));
  function requestQuit() {
    let held = false;
    const answered = sequence.handleBeforeQuit({ preventDefault: () => (held = true) });
    log.push(held ? 'held' : 'ended');
    if (!held) ended();
    return answered;
  }
  const sequence = createQuitSequence({
    quit: requestQuit,
    confirmEnd: async () => {
      log.push('asked');
      return consent();
    },
    disposeAppRuntime: async () => {
      log.push('taken down');
      return dispose();
    },
  });
  return { sequence, requestQuit, log, end };
}

test('the application asks, takes everything down, and only then ends', async () => {
  const { sequence, requestQuit, log, end } = runningApplication();
  await requestQuit();
  expect(sequence.isQuitting()).toBe(true);
  expect(sequence.findRefusal()).toBe('output-runtime-stopping');
  await end;
  expect(log).toEqual(['asked', 'held', 'taken down', 'ended']);
});

test('without consent it keeps running, and asks again the next time', async () => {
  const { sequence, requestQuit, log } = runningApplication({ consent: async () => false });
  await requestQuit();
  await requestQuit();
  expect(log).toEqual(['asked', 'held', 'asked', 'held']);
  expect(sequence.isQuitting()).toBe(false);
});

test('requests in quick succession take everything down once, even when that fails', async () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {});
  const { requestQuit, log, end } = runningApplication({
    dispose: async () => Promise.reject(new Error('stuck')),
  });
  await Promise.all([requestQuit(), requestQuit()]);
  await requestQuit();
  await end;
  expect(log.filter((line) => line === 'taken down')).toHaveLength(1);
  expect(log.filter((line) => line === 'ended')).toHaveLength(1);
  expect(error).toHaveBeenCalledOnce();
});

test('once let through, a quit passes without a question', async () => {
  const { sequence, requestQuit, log } = runningApplication();
  sequence.letThrough();
  await requestQuit();
  expect(log).toEqual(['ended']);
});

test('while admissions are locked no quit begins, but one that is let through ends it', async () => {
  const { sequence, requestQuit, log } = runningApplication();
  const unlock = sequence.lockAdmissions();
  expect(sequence.isQuitting()).toBe(true);
  expect(sequence.findRefusal()).toBe('update-install-in-progress');
  await requestQuit();
  expect(log).toEqual(['held']);
  unlock();
  expect(sequence.isQuitting()).toBe(false);
  sequence.lockAdmissions();
  sequence.letThrough();
  await requestQuit();
  expect(log).toEqual(['held', 'ended']);
});
