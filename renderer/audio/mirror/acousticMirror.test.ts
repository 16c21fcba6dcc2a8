/*
 * Joins the sending stream and the receiving mirror in one process and checks what the mirror then
 * holds. A model goes from the stream's publish through a cloned message into the mirror, and an
 * accepted message goes back as an acknowledgement. Other tests hand messages to the mirror
 * directly, or give the stream a sender that never answers, to reach the gaps, repeats and limits
 * that the joined pair doesn't produce. The mirror is made and bound anew before each test, while
 * the topology fixture is shared.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import type { CompleteAudioFeatureModel } from '#engine';
import type { AcousticModelAck, AcousticStreamMessage } from '#shared';
import { createModelFixture, createTopologyFixture } from '../../visualizer/runtime/featureModel.fixture';
import { createAcousticMirror } from './acousticMirror';
import { createAcousticPresentationStream } from './acousticPresentationStream';

const binding = { sinkSessionId: 'syphon:1', subscriptionId: 'a:1' };
const identity = { ...binding, streamGeneration: 1, bootstrapEpoch: 1 };
const playing = { isPlaying: true, isPlaybackPaused: false, isLiveInputActive: false };
const topology = createTopologyFixture();
/**
 * Frames of 800 samples that join without a gap: frame 2 covers samples 800 to 1600, and begins
 * where frame 1 ended.
 */
const heard = (frameId: number, change = {}, apparatus = topology) =>
  createModelFixture(
    { frameId, startSample: (frameId - 1) * 800, endSample: frameId * 800, ...change },
    apparatus,
  );

let mirror: ReturnType<typeof createAcousticMirror>;
beforeEach(() => {
  mirror = createAcousticMirror();
  mirror.bind(binding);
});

/** A stream whose every message crosses a port, and is acknowledged when it was accepted. */
function open(change = {}, { lose = (_message: AcousticStreamMessage): boolean => false } = {}) {
  const sent: AcousticStreamMessage[] = [];
  // Acknowledgements wait here because the stream sends its opening message while it is still
  // being made, when there is no stream yet to acknowledge to.
  const acks: AcousticModelAck[] = [];
  const stream = createAcousticPresentationStream({
    identity: { ...identity, ...change },
    send(message) {
      sent.push(message);
      // The clone gives the mirror objects of its own, as a port would. A lost message is recorded
      // as sent but never acknowledged.
      if (!lose(message) && mirror.accept(structuredClone(message))) acks.push(message);
    },
  });
  const publish = (model: CompleteAudioFeatureModel) => {
    stream.publish(model, playing);
    for (const ack of acks.splice(0)) stream.acknowledge(ack);
    return mirror.getStatus();
  };
  return { stream, sent, publish };
}

test('what one page hears the other one draws, with one apparatus object for all of it', () => {
  const onModel = vi.fn();
  const onRevoke = vi.fn();
  mirror.subscribeObservations(onModel, undefined, onRevoke);
  const { stream, publish } = open();
  expect(publish(heard(1))).toMatchObject({
    state: 'ready',
    latestAcceptedFrameId: 1,
    reason: 'observation-accepted',
  });
  const first = mirror.readLatestFeatureModel()!;
  publish(heard(2));
  expect(mirror.readLatestFeatureModel()!.topology).toBe(first.topology);
  // Frame 2 ends at sample 1600, which gives the time. The identity joins subscription a:1, stream
  // generation 1 and message 3, since the opening message was the first.
  expect(mirror.readExternalFrame()).toMatchObject({
    clockMode: 'file',
    time: 1600 / 48000,
    deltaTime: 800 / 48000,
    frameSequence: 2,
    frameIdentity: 'a:1:1:3',
  });
  expect(onModel).toHaveBeenCalledTimes(2);
  expect(stream.read()).toMatchObject({ closed: false, pending: 0 });

  stream.revoke({ sourceGeneration: 2, reason: 'source-changed' });
  expect(onRevoke).toHaveBeenLastCalledWith({ reason: 'source-changed', sourceGeneration: 2 });
  expect(mirror.readExternalFrame()).toBeNull();
  // Frame 1 may come again after frame 2, because the revocation dropped the model it would have
  // been compared with. Its source generation 2 is just high enough.
  expect(publish(heard(1, {}, createTopologyFixture({ sourceGeneration: 2 })))).toMatchObject({
    state: 'ready',
  });
  stream.close();
  expect(mirror.getStatus()).toMatchObject({ state: 'failed', reason: 'stream-closed' });
});

describe('what does not follow ends the mirror, until a newer stream opens', () => {
  const later = createTopologyFixture({ timelineRevision: 1 });
  // In turn: frame 3 where 2 was due, a timeline revision that falls back, an observation lacking
  // nearly all its fields, and a rightful restart. The last shows that a first model may have any
  // frame number, and that a higher revision may count from 1 again.
  test.each([
    ['acoustic-observation-gap', [heard(1), heard(3)]],
    ['stale-acoustic-epoch', [heard(1, {}, later), heard(2)]],
    ['invalid-acoustic-model', [heard(1), { ...heard(2), observation: { frameId: 2 } }]],
    ['observation-accepted', [heard(5), heard(1, {}, later)]],
  ] as const)('%s', (reason, models) => {
    let sequence = 1;
    mirror.accept({ ...identity, sequence, kind: 'opened' });
    for (const model of models) {
      mirror.accept({
        ...identity,
        sequence: ++sequence,
        kind: 'model',
        model,
        sourceStatus: playing,
      } as never);
    }
    expect(mirror.getStatus().reason).toBe(reason);
  });

  test('a lost message, and a source that was revoked', () => {
    // Message 2 carries the first model, so the mirror has seen only message 1 when message 3
    // arrives.
    const { publish } = open({}, { lose: ({ sequence }) => sequence === 2 });
    publish(heard(1));
    expect(publish(heard(2))).toMatchObject({ state: 'failed', reason: 'acoustic-mirror-sequence-gap' });
    expect(publish(heard(3)).reason).toBe('acoustic-mirror-sequence-gap');
    // A second stream of the same generation is not newer, so its opening is refused and the
    // failure stays.
    open();
    expect(mirror.getStatus().state).toBe('failed');

    const next = open({ streamGeneration: 2 });
    expect(mirror.getStatus()).toMatchObject({ state: 'idle', reason: 'stream-opened' });
    next.stream.revoke({ sourceGeneration: 2, reason: '' });
    // The fixture's source generation lies below the 2 just revoked up to, so the model is refused
    // though its sequence is right.
    expect(next.publish(heard(1)).reason).toBe('revoked-source-model');
  });

  test('but a repeat changes nothing', () => {
    const { sent, publish } = open();
    publish(heard(1));
    expect(mirror.accept(sent[1])).toBe(false);
    // A message for another sink must not use up sequence 3, which the next model of this stream
    // still needs.
    expect(mirror.accept({ ...sent[1], sinkSessionId: 'syphon:2', sequence: 3 })).toBe(false);
    expect(publish(heard(2)).state).toBe('ready');
  });
});

test('a mirror that has stopped acknowledging is sent no more', () => {
  const send = vi.fn();
  const stream = createAcousticPresentationStream({ identity, send });
  let published = 0;
  while (stream.publish(heard(published + 1), playing)) published += 1;
  // The opening message takes one of the 64 places, which leaves 63 for models. The next attempt
  // finds them full and sends only the closing message, number 65.
  expect(published).toBe(63);
  expect(send).toHaveBeenCalledTimes(65);
  expect(send).toHaveBeenLastCalledWith({
    ...identity,
    sequence: 65,
    kind: 'closed',
    reason: 'acoustic-mirror-capacity-exceeded',
  });
  expect(stream.close()).toBe(false);

  // Cloning a function throws, which makes this sender fail inside the publication.
  const broken = createAcousticPresentationStream({ identity, send: (message) => structuredClone(message) });
  expect(broken.acknowledge({ ...identity, streamGeneration: 2, sequence: 1 })).toBe(false);
  expect(() => broken.publish(heard(1), { ...playing, isPlaying: (() => {}) as never })).toThrow(
    'Acoustic mirror send failed',
  );
  expect(broken.read().closed).toBe(true);
});
