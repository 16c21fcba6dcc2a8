/*
 * Checks which observations a field source accepts, when it replaces its chain and when it
 * computes. The chains are fakes that write each update, drawing and disposal into a log, so the
 * order and number of calls can be compared as text without a GPU. Frames are made from one set of
 * revisions with single changes, and each test uploads some, calls prepare and then compares the
 * log.
 */
import { expect, test } from 'vitest';
import type { AudioFeatureObservationPacket, AudioFeatureTopologyPacket, PacketRevisions } from '#engine';
import type { BroadbandFieldChain } from './broadbandFieldChain';
import { createBroadbandFieldSource } from './broadbandFieldSource';
import { createSyntheticBasis } from './syntheticSound';

/**
 * All but the protocol version stand at 2, which leaves room to step one down as well as up.
 */
const revisions = {
  protocolVersion: 3,
  sourceGeneration: 2,
  workerGeneration: 2,
  timelineRevision: 2,
  processingRevision: 2,
  topologyRevision: 2,
} satisfies PacketRevisions;
const basis = createSyntheticBasis('neumann');
const otherBasis = createSyntheticBasis('dirichlet');

function frame(frameId: number, change: Partial<PacketRevisions> = {}, ofBasis = basis) {
  const topology: AudioFeatureTopologyPacket = { ...ofBasis, ...revisions, ...change };
  // The frame id is all that the source and the fake chain read of an observation.
  return { topology, observation: { frameId } as AudioFeatureObservationPacket };
}

/** A source over chains that only write down what they are asked for. */
function createSource() {
  const log: string[] = [];
  let radius = 3;
  let chains = 0;
  const source = createBroadbandFieldSource({
    getApertureRadius: () => radius,
    create: (_basis, builtFor) => {
      const name = `chain ${++chains}`;
      // Starts at the radius the chain was built for, so the first prepare sees no change unless
      // resize came before it.
      let known = builtFor;
      return {
        update: ({ frameId }: AudioFeatureObservationPacket, options?: { restartTimeline?: boolean }) =>
          log.push(`${name} takes ${frameId}${options?.restartTimeline ? ' afresh' : ''}`),
        prepare: () => log.push(`${name} draws`),
        setApertureRadius: (value: number) => {
          const changed = value !== known;
          known = value;
          return changed;
        },
        dispose: () => log.push(`${name} ends`),
        textureBytes: 100,
      } as unknown as BroadbandFieldChain;
    },
  });
  return {
    source,
    log,
    prepare: () => source.prepare(null as never),
    resize: (value: number) => {
      radius = value;
    },
  };
}

test('follows observations forward and computes only the newest, once', () => {
  const { source, log, prepare, resize } = createSource();
  expect(prepare).toThrow('Broadband basis unavailable');
  expect(source.upload(frame(5))).toEqual({ accepted: true, epochChanged: true, revision: 1 });
  // Within one epoch the frame id must grow. The refused upload isn't counted either, hence the
  // count of 2 below.
  expect(source.upload(frame(5))).toEqual({ accepted: false, reason: 'non-increasing-observation' });
  expect(source.upload(frame(6))).toEqual({ accepted: true, epochChanged: false, revision: 1 });
  expect([prepare(), prepare()]).toEqual([true, false]);
  resize(2);
  expect([prepare(), prepare()]).toEqual([true, false]);
  // Nobody looked at frame 5, so it was never computed, but its restart carries over to frame 6.
  // The second drawing comes from the new radius alone and takes no observation.
  expect(log).toEqual(['chain 1 takes 6 afresh', 'chain 1 draws', 'chain 1 draws']);
  expect(source.read()).toMatchObject({
    revision: 1,
    basisCompileCount: 1,
    observationUploadCount: 2,
    frameId: 6,
    textureBytes: 100,
  });
});

test('the first revision that differs decides whether a topology is newer', () => {
  const { source, log, prepare } = createSource();
  source.upload(frame(5));
  const stale = { accepted: false, reason: 'stale-topology' };
  // The lower worker generation is met first and decides; the higher topology revision no longer
  // matters.
  expect(source.upload(frame(9, { workerGeneration: 1, topologyRevision: 3 }))).toEqual(stale);
  // Equal revisions promise an equal basis, so a different one is an error and not just a refusal.
  // It is thrown before anything is stored.
  expect(() => source.upload(frame(9, {}, otherBasis))).toThrow(
    'A v3 topology changed without a new revision',
  );
  prepare();
  // The same basis in a new epoch keeps its chain, and may begin anywhere in time.
  expect(source.upload(frame(1, { timelineRevision: 3, topologyRevision: 1 }))).toEqual({
    accepted: true,
    epochChanged: true,
    revision: 1,
  });
  prepare();
  // Another basis replaces the chain at once, but its observation waits for a prepare. Chain 2
  // therefore leaves no line in the log.
  expect(source.upload(frame(1, { timelineRevision: 4 }, otherBasis))).toMatchObject({ revision: 2 });
  expect(log).toEqual([
    'chain 1 takes 5 afresh',
    'chain 1 draws',
    'chain 1 takes 1 afresh',
    'chain 1 draws',
    'chain 1 ends',
  ]);
});

test('gets ready for a basis before anything sounds, and ends once', () => {
  const { source, log, prepare } = createSource();
  expect(() => source.ensureBasis({} as never)).toThrow('A basis requires a complete static apparatus');
  // The copy is a different object with equal contents, and contents decide, so no second chain is
  // built.
  expect([source.ensureBasis(basis), source.ensureBasis({ ...basis }), source.hasBasis(basis)]).toEqual([
    true,
    false,
    true,
  ]);
  // There is a chain but no observation yet, and the radius hasn't changed, so nothing is drawn.
  expect(prepare()).toBe(false);
  source.dispose();
  source.dispose();
  expect(log).toEqual(['chain 1 ends']);
  expect(() => source.upload(frame(1))).toThrow('Broadband field source is disposed');
});
