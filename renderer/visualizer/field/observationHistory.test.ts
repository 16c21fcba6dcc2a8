/*
 * Checks the bounded queue between incoming observations and their display through its public
 * calls alone. Each test builds its own history, offers observations with rising end samples,
 * takes them out again and compares the counters from `read`. Together they cover order across the
 * ring's end, refusal of unfit observations, skipping to the newest, and the lasting failure after
 * an overflow.
 */
import { expect, test } from 'vitest';
import type { AudioFeatureObservationPacket } from '#engine';
import { createObservationHistory, ObservationHistoryOverflowError } from './observationHistory';

const generation = { sourceGeneration: 2, timelineRevision: 0, processingRevision: 1 };
/**
 * Carries just the revisions and the cursor; the cast covers the remaining fields of a packet.
 */
const observation = (endSample: number, other = {}) =>
  ({
    ...generation,
    workerGeneration: 1,
    topologyRevision: 1,
    endSample,
    ...other,
  }) as AudioFeatureObservationPacket;

test('hands observations out once and in order, also around the end of its ring', () => {
  const history = createObservationHistory({ generation, capacity: 3 });
  const taken: (number | undefined)[] = [];
  for (let round = 0; round < 4; round++) {
    expect(history.offer(observation(20 * round + 10))).toBe(true);
    // A changed topologyRevision does not matter: only the three fields of `generation` must
    // match.
    expect(history.offer(observation(20 * round + 20, { topologyRevision: 9 }))).toBe(true);
    // Two in and two out per round move the head through slots 0, 2, 1 and 0, so the second round
    // writes to slot 2 and then slot 0.
    taken.push(history.take()?.endSample, history.take()?.endSample);
  }
  expect(taken).toEqual([10, 20, 30, 40, 50, 60, 70, 80]);
  expect(history.take()).toBeNull();
  expect(history.read()).toEqual({
    capacity: 3,
    queued: 0,
    accepted: 8,
    consumed: 8,
    highWaterMark: 2,
    fault: null,
  });
});

test('refuses what is of another generation or does not move forward', () => {
  const history = createObservationHistory({ generation, capacity: 3 });
  history.offer(observation(10));
  expect(history.offer(observation(10))).toBe(false);
  // A later end sample in these three rules out the time check, so the differing revision alone
  // causes the refusal.
  expect(history.offer(observation(20, { sourceGeneration: 3 }))).toBe(false);
  expect(history.offer(observation(20, { timelineRevision: 1 }))).toBe(false);
  expect(history.offer(observation(20, { processingRevision: 0 }))).toBe(false);
  expect(() => history.offer(observation(20.5))).toThrow(new RangeError('invalid observation cursor'));
  // Neither the refusals nor the thrown RangeError count as accepted or leave a fault behind.
  expect(history.read()).toMatchObject({ accepted: 1, queued: 1, fault: null });
  for (const wrong of [
    { generation, capacity: 0 },
    { generation: { ...generation, sourceGeneration: 0 }, capacity: 3 },
  ]) {
    expect(() => createObservationHistory(wrong)).toThrow(
      new RangeError('observation history requires a generation and bounded capacity'),
    );
  }
});

test('lets the newest observation stand for those that it overtook', () => {
  const history = createObservationHistory({ generation, capacity: 4 });
  expect(history.takeNewest()).toBeNull();
  for (const endSample of [10, 20, 30]) history.offer(observation(endSample));
  expect(history.takeNewest()).toMatchObject({ observation: { endSample: 30 }, overtaken: 2 });
  // Overtaken observations count as consumed too.
  expect(history.read()).toMatchObject({ queued: 0, accepted: 3, consumed: 3 });
});

test('stays failed once it has overflowed', () => {
  const history = createObservationHistory({ generation, capacity: 2 });
  history.offer(observation(10));
  history.offer(observation(20));
  // Names the oldest observation still waiting, 10, and the one that found no room, 30.
  const overflow = new ObservationHistoryOverflowError(10, 30);
  expect(() => history.offer(observation(30))).toThrow(overflow);
  expect(() => history.take()).toThrow(overflow);
  expect(() => history.takeNewest()).toThrow(overflow);
  // The first overflow is thrown again, so it still names 30 and not 40.
  expect(() => history.offer(observation(40))).toThrow(
    expect.objectContaining({ firstDiscardedEndSample: 10, overflowEndSample: 30 }),
  );
  expect(history.read()).toMatchObject({ queued: 2, fault: 'observation history capacity exceeded' });
});
