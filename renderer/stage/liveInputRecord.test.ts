/*
 * Takes one record through a hang, a second request, its proof by a frame and a hang on air.
 */
import { expect, test } from 'vitest';
import { normalizeLiveInputRuntimeStatus } from '#engine';
import { createLiveInputRecord } from './liveInputRecord';

test('an input that hangs is told of, on air and when it is asked for again, until one has answered', () => {
  const live = createLiveInputRecord();
  const read = () => [live.read().phase, live.describeRuntime(normalizeLiveInputRuntimeStatus()).errorCode];
  live.begin({ requestId: 1, desiredActive: true });
  live.fail('device-unresponsive');
  expect(read()).toEqual(['error', 'device-unresponsive']);
  // In the same browser it would hang again: whoever hears this puts another one in its place.
  live.begin({ requestId: 2, desiredActive: true });
  // The error outlives begin because the input is wanted again after exactly this failure.
  expect(read()).toEqual(['starting', 'device-unresponsive']);
  live.awaitProof(1);
  live.prove(1);
  expect(read()).toEqual(['live', 'none']);
  live.fail('device-unresponsive');
  // Failing from 'live' keeps the phase, whereas the first failure came during 'starting' and gave
  // 'error'.
  expect(read()).toEqual(['live', 'device-unresponsive']);
});
