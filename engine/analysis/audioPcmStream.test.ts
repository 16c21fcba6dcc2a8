/*
 * Checks how a PCM stream answers blocks that fit, blocks that don't, an end, a pause, a failing
 * processor and a reset. Each test starts from the same running stream, which has taken samples 0
 * to 7 and so expects sequence 2 at sample 8. The tests then look at the result of a call and at
 * what the stream reports about itself, since a plain refusal must leave it usable while a break
 * must not.
 */
import { expect, test } from 'vitest';
import { type AudioPcmStream, createAudioPcmStream, type PcmBlock } from '#engine';

const configuration = {
  sourceGeneration: 2,
  timelineRevision: 1,
  processingRevision: 1,
  sampleRate: 48000,
  channelCount: 1,
};

/**
 * The change is spread last and wins, but nothing is derived from it: replacing the channels
 * leaves frameCount at 4, which is how a block with too few samples is made.
 */
const block = (sequence: number, startSample: number, change: Partial<PcmBlock> = {}): PcmBlock => ({
  ...configuration,
  sequence,
  startSample,
  frameCount: 4,
  channels: [new Float32Array(4)],
  ...change,
});

const ignore = () => {};
const silence = { postSourceSilence: true };

/** A stream that has taken two blocks of four samples. */
function createRunningStream(): AudioPcmStream {
  const stream = createAudioPcmStream(configuration);
  stream.accept(block(0, 0), ignore);
  stream.accept(block(1, 4), ignore);
  return stream;
}

// The last column says whether the refusal also breaks the stream. A block at sample 4 ends at 8
// and brings nothing new, so it is stale; one at 6 ends at 10 and overlaps, which breaks. The
// broken duplicate shows that the form of a block is judged before its sequence.
test.each<[string, PcmBlock | null, string, boolean]>([
  ['no block', null, 'generation-mismatch', false],
  ['a block of another source', block(2, 8, { sourceGeneration: 3 }), 'generation-mismatch', false],
  ['a block that came before', block(1, 8), 'duplicate', false],
  ['samples that came before', block(2, 4), 'stale-block', false],
  ['a gap', block(2, 9), 'sample-gap-or-overlap', true],
  ['an overlap', block(2, 6), 'sample-gap-or-overlap', true],
  ['a lost block', block(3, 8), 'sample-gap-or-overlap', true],
  ['a broken duplicate', block(1, 4, { sampleRate: 44100 }), 'invalid-pcm', true],
  [
    'a sample that is no number',
    block(2, 8, { channels: [Float32Array.of(0, 0, Number.NaN, 0)] }),
    'invalid-pcm',
    true,
  ],
  ['too few samples', block(2, 8, { channels: [new Float32Array(3)] }), 'invalid-pcm', true],
  ['silence after an end that never came', block(2, 8, silence), 'invalid-post-source-silence', true],
])('%s is refused', (_case, next, reason, breaks) => {
  const stream = createRunningStream();
  const result = stream.accept(next!, ignore);
  // Spreading false adds no key, so a plain refusal is expected without a discontinuity.
  expect(result).toEqual({ accepted: false, reason, ...(breaks && { discontinuity: true }) });
  expect(stream.read()).toMatchObject({ processedFrames: 8, phase: breaks ? 'discontinuous' : 'running' });
  // The block that was due is still taken after a refusal, but not after a break.
  expect(stream.accept(block(2, 8), ignore).accepted).toBe(!breaks);
});

test('after the end only silence moves the stream on', () => {
  const stream = createRunningStream();
  stream.pause();
  expect(stream.accept(block(2, 8), ignore)).toMatchObject({ reason: 'paused' });
  expect(stream.end({ ...configuration, startSample: 8, nextSequence: 2 })).toMatchObject({ accepted: true });
  expect(stream.read().phase).toBe('paused');
  // A resume may jump forward: samples 8 to 19 are skipped and never counted, while the sequence
  // goes on at 2.
  stream.resume({ startSample: 20, nextSequence: 2 });
  expect(stream.accept(block(2, 20), ignore)).toMatchObject({ reason: 'source-ended' });
  expect(stream.accept(block(2, 20, silence), ignore)).toMatchObject({ accepted: true });
  expect(stream.read()).toMatchObject({ phase: 'draining', sourceFrames: 8, postSourceFrames: 4 });
  const loud = { ...silence, channels: [Float32Array.of(0, 0, 0, 1)] };
  expect(stream.accept(block(3, 24, loud), ignore)).toMatchObject({ reason: 'invalid-post-source-silence' });
});

test('an end that is somewhere else breaks the stream', () => {
  const stream = createRunningStream();
  const end = { ...configuration, startSample: 9, nextSequence: 2 };
  expect(stream.end(end)).toMatchObject({ reason: 'end-cursor-mismatch', discontinuity: true });
  // The marker is right this time, but it comes too late for a broken stream.
  expect(stream.end({ ...end, startSample: 8 })).toEqual({ accepted: false, reason: 'discontinuous' });
});

test('a failing processor breaks the stream, and one that goes on working is a failing one', () => {
  const stream = createRunningStream();
  expect(() => stream.accept(block(2, 8), () => Promise.reject(new Error('late')))).toThrow(
    'finish synchronously',
  );
  // The cursor moves only after the processor has succeeded, so the failed block leaves the count
  // at 8.
  expect(stream.read()).toMatchObject({
    phase: 'discontinuous',
    fault: 'processing-failed',
    processedFrames: 8,
  });
});

test('nothing touches the stream from within', () => {
  const stream = createRunningStream();
  stream.accept(block(2, 8), () => {
    expect(stream.accept(block(3, 12), ignore)).toMatchObject({ reason: 'processing' });
    // The methods are called detached, which works because they use no receiver.
    for (const call of [stream.pause, stream.invalidate]) expect(() => call()).toThrow('cannot re-enter');
  });
  expect(stream.read().processedFrames).toBe(12);
});

test('only a newer run opens a broken stream, and only forward', () => {
  const stream = createRunningStream();
  expect(() => stream.resume({ startSample: 8, nextSequence: 2 })).toThrow('requires a paused stream');
  stream.pause();
  expect(() => stream.resume({ startSample: 7, nextSequence: 2 })).toThrow('monotonic');
  expect(stream.invalidate()).toMatchObject({ reason: 'capture-fault' });
  // An equal identity is not newer, and a higher processing revision can't make up for an older
  // timeline.
  for (const older of [{}, { timelineRevision: 0, processingRevision: 9 }])
    expect(() => stream.reset({ ...configuration, ...older })).toThrow('requires a newer');
  // The newer timeline decides, so the processing revision may fall back to 0.
  stream.reset({ ...configuration, timelineRevision: 2, processingRevision: 0, startSample: 100 });
  expect(stream.read()).toMatchObject({ phase: 'running', nextSample: 100, processedFrames: 0, fault: null });
  expect(() => createAudioPcmStream({ ...configuration, channelCount: 3 })).toThrow('invalid PCM generation');
});
