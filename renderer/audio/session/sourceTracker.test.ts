/*
 * Checks which events of a file session void its analysis, by sending them one after another
 * through a single tracker, each from the state the last one left.
 */
import { expect, test, vi } from 'vitest';
import { createSourceTracker } from './sourceTracker';

test('another place voids what was analysed, but in a pause the last sound is still seen', () => {
  const onAnalysisVoid = vi.fn();
  const source = createSourceTracker({ onAnalysisVoid });
  source.begin('file-load-started', 'loading');
  const isVoidAfter = (type: Parameters<typeof source.report>[0]) => {
    // Cleared first, so that the count belongs to this event alone.
    onAnalysisVoid.mockClear();
    source.report(type);
    return onAnalysisVoid.mock.calls.length > 0;
  };
  expect([isVoidAfter('file-load-ready'), isVoidAfter('file-play-started')]).toEqual([false, false]);
  expect(isVoidAfter('file-timeline-changed')).toBe(true);
  expect([isVoidAfter('file-paused'), isVoidAfter('file-timeline-changed')]).toEqual([false, false]);
  expect(isVoidAfter('file-stopped')).toBe(true);
});
