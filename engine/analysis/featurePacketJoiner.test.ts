/*
 * Exercises the packet joiner with a recorded topology and observation whose revision and frame
 * number are varied. The tests cover the order of epochs, packets arriving in either order, the
 * single waiting place for early observations, the reasons for refusal, and closing. Steps within
 * a test build on each other, since the joiner keeps its state between calls.
 */
import { expect, test } from 'vitest';
import { type AudioFeatureEpoch, createAudioFeaturePacketJoiner, epochOf } from '#engine';
import { readRecordedModel } from '../../tests/sounds/recordedModel';

const recorded = readRecordedModel('chord');
const topology = (topologyRevision: number) => ({ ...recorded.topology, topologyRevision });
const observation = (frameId: number, topologyRevision = 1) => ({
  ...recorded.observation,
  frameId,
  topologyRevision,
});
const createJoiner = () => createAudioFeaturePacketJoiner(recorded.topology);

test('an epoch is read from any record, and only moves forward', () => {
  expect(epochOf()).toEqual({
    sourceGeneration: 1,
    workerGeneration: 0,
    timelineRevision: 0,
    processingRevision: 0,
  });
  // A default replaces undefined but not null, so the null revision reaches the check and throws.
  for (const bad of [{ sourceGeneration: 0 }, { workerGeneration: 1.5 }, { timelineRevision: null }])
    expect(() => epochOf(bad as Partial<AudioFeatureEpoch>)).toThrow('invalid audio feature epoch');
  const joiner = createAudioFeaturePacketJoiner({ sourceGeneration: 1, workerGeneration: 5 });
  expect(joiner.setEpoch({ sourceGeneration: 1, workerGeneration: 5 })).toBe(false);
  expect(() => joiner.setEpoch({ sourceGeneration: 1, workerGeneration: 4 })).toThrow('cannot move backward');
  // The source generation is compared first, so going from 1 to 2 is a step forward although the
  // worker generation falls from 5 to 1.
  expect(joiner.setEpoch({ sourceGeneration: 2, workerGeneration: 1 })).toBe(true);
});

test('packets complete each other in either order', () => {
  const joiner = createJoiner();
  // Without a topology the current revision is 0, so revision 1 lies ahead and the observation is
  // held.
  expect(joiner.acceptObservation(observation(1))).toMatchObject({ reason: 'awaiting-topology' });
  expect(joiner.acceptTopology(topology(1))).toMatchObject({ published: true });
  expect(joiner.acceptObservation(observation(2))).toMatchObject({ published: true });
  expect(joiner.readLatestModel()?.observation.frameId).toBe(2);
});

test('only the newest observation waits for a topology to come', () => {
  const joiner = createJoiner();
  joiner.acceptTopology(topology(1));
  joiner.acceptObservation(observation(1));
  // Frame 5 needs revision 3 while 1 is current, so it takes the waiting place.
  joiner.acceptObservation(observation(5, 3));
  expect(joiner.acceptObservation(observation(5, 3))).toMatchObject({
    reason: 'superseded-future-observation',
  });
  // The revision outranks the frame number: frame 9 for revision 2 loses to the held frame 5 for
  // revision 3.
  expect(joiner.acceptObservation(observation(9, 2))).toMatchObject({
    reason: 'superseded-future-observation',
  });
  // Revision 2 leaves the observation for 3 waiting, yet it discards the model built on revision
  // 1.
  expect(joiner.acceptTopology(topology(2))).toMatchObject({ reason: 'awaiting-observation' });
  expect(joiner.getStatus()).toMatchObject({ hasCompleteModel: false, heldFutureTopologyRevision: 3 });
  expect(joiner.acceptTopology(topology(4))).toMatchObject({ accepted: true, published: false });
  // Two superseded observations and the held one, dropped when revision 4 passed it by, make
  // three.
  expect(joiner.getStatus()).toMatchObject({ heldFutureTopologyRevision: 0, rejectedPacketCount: 3 });
});

test('turns away what does not fit, and says why', () => {
  const joiner = createJoiner();
  // The order matters, as each packet meets the state left by those before it. The wrong energy
  // for revision 1 fails at once in admission. For revision 2 it passes the shape check, is held,
  // and fails only when topology 2 arrives.
  const reasons = [
    joiner.acceptTopology({ ...topology(1), sourceGeneration: 99 }),
    joiner.acceptTopology({ ...topology(1), familyCount: 0 }),
    joiner.acceptTopology(topology(1)),
    joiner.acceptTopology(topology(1)),
    joiner.acceptObservation(observation(0)),
    joiner.acceptObservation(observation(1, 0)),
    joiner.acceptObservation({ ...observation(1), normalizationEnergy: 7 }),
    joiner.acceptObservation({ ...observation(1, 2), endSample: -1 }),
    joiner.acceptObservation({ ...observation(1, 2), normalizationEnergy: 7 }),
    joiner.acceptTopology(topology(2)),
    null,
  ].map((result) => result && 'reason' in result && result.reason);
  expect(reasons).toEqual([
    'generation-mismatch',
    'invalid-topology-shape',
    'awaiting-observation',
    'non-increasing-topology-revision',
    'non-monotonic-frame',
    'older-observation-revision',
    'observation-topology-shape-mismatch',
    'invalid-observation-shape',
    'awaiting-topology',
    'invalid-held-observation',
    null,
  ]);
  // The held observation was refused, but the topology that called it up stays in place.
  expect(joiner.getStatus().topologyRevision).toBe(2);
});

test('a cleared joiner stays closed until a newer epoch', () => {
  const joiner = createJoiner();
  joiner.acceptTopology(topology(1));
  joiner.acceptObservation(observation(1));
  joiner.clear();
  expect(joiner.acceptTopology(topology(2))).toMatchObject({ reason: 'generation-mismatch' });
  // Setting the same epoch changes nothing, so the joiner remains revoked.
  expect(joiner.setEpoch(recorded.topology)).toBe(false);
  expect([joiner.getStatus().revoked, joiner.readLatestModel()]).toEqual([true, null]);
  expect(joiner.setEpoch({ ...recorded.topology, sourceGeneration: 2 })).toBe(true);
  // The new epoch starts without a topology, so revision 1 is acceptable again.
  expect(joiner.acceptTopology({ ...topology(1), sourceGeneration: 2 })).toMatchObject({ accepted: true });
});
