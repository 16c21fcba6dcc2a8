/*
 * Keeps the place of one source in its samples and hands each fitting block to a synchronous
 * processor. A block passes checks of identity, phase, form, order and silence before the
 * processor sees it, and the cursor and counts move only once the processor has returned. All
 * methods share that cursor, the phase and the fault: pause and resume bracket a halt, the end
 * marker turns running into draining, and a break lasts until a reset to a newer identity. While a
 * block is being processed the other methods throw, except for reading, and a nested block is
 * refused.
 */
import { isPositiveProtocolInteger, nonnegativeInteger } from '../contracts/fieldChecks';
import type { PcmChannel } from './pcmChannel';
import { isFinitePcmChannel } from './pcmChannel';
import type { PcmAdmissionResult, PcmRefusalReason } from './pcmPortMessages';
import { assertSynchronousResult } from './synchronousResult';

/** Which run of which source a stream belongs to. */
export interface PcmStreamIdentity {
  readonly sourceGeneration: number;
  readonly timelineRevision: number;
  readonly processingRevision: number;
}

/** A run of samples: whose it is, how it is laid out, and where it begins. */
interface PcmStreamConfiguration extends PcmStreamIdentity {
  readonly sampleRate: number;
  readonly channelCount: number;
  readonly startSample: number;
  readonly nextSequence: number;
}

/** Samples offered to a stream; `postSourceSilence` marks the silence that follows the end of a source. */
export interface PcmBlock extends PcmStreamIdentity {
  readonly sequence: number;
  readonly startSample: number;
  readonly frameCount: number;
  readonly sampleRate: number;
  readonly channelCount: number;
  readonly channels: readonly PcmChannel[];
  readonly postSourceSilence?: boolean;
}

/** Where a producer stands, as its events tell it. */
interface PcmStreamCursor {
  readonly startSample: number;
  readonly nextSequence: number;
}

/**
 * Draining is running after the source has ended, when only silence is taken. Processing lasts
 * just as long as the call of the processor.
 */
type PcmStreamPhase = 'running' | 'paused' | 'draining' | 'processing' | 'discontinuous';

/** How much a stream has taken in, and what ended it, if anything did. */
export interface AudioPcmStreamStatus extends PcmStreamConfiguration {
  readonly nextSample: number;
  readonly processedFrames: number;
  readonly sourceFrames: number;
  readonly postSourceFrames: number;
  /**
   * Null until the end marker is accepted; this, and not the phase, is what remembers the end
   * through a pause.
   */
  readonly sourceEndSample: number | null;
  readonly phase: PcmStreamPhase;
  readonly fault: string | null;
}

/**
 * Admits the blocks of one source in order, each exactly once. A block that doesn't fit is refused or breaks the
 * stream, and only a newer run mends a broken one: nothing is ever guessed across a gap.
 */
export interface AudioPcmStream {
  accept<Block extends PcmBlock>(block: Block, processor: (block: Block) => unknown): PcmAdmissionResult;
  pause(): void;
  end(marker: PcmStreamIdentity & PcmStreamCursor): PcmAdmissionResult;
  invalidate(reason?: string): PcmAdmissionResult;
  resume(cursor: PcmStreamCursor): void;
  reset(configuration: PcmStreamConfigurationInput): void;
  read(): AudioPcmStreamStatus;
}

/**
 * Both cursor fields may be left out and then count from 0.
 */
export type PcmStreamConfigurationInput = Omit<PcmStreamConfiguration, 'startSample' | 'nextSequence'> &
  Partial<PcmStreamCursor>;

/**
 * The order is that of precedence: a reset compares the first field that differs and ignores those
 * after it.
 */
const IDENTITY_KEYS = ['sourceGeneration', 'timelineRevision', 'processingRevision'] as const;

/**
 * Builds a new object from the checked fields alone, so later changes to the input don't reach the
 * stream. The sample rate may be fractional, but must be finite and above 0.
 */
export function configurationOf(input: PcmStreamConfigurationInput): PcmStreamConfiguration {
  const { sourceGeneration, timelineRevision, processingRevision, sampleRate, channelCount } = input;
  const { startSample = 0, nextSequence = 0 } = input;
  const isValid =
    isPositiveProtocolInteger(sourceGeneration) &&
    [timelineRevision, processingRevision, startSample, nextSequence].every(nonnegativeInteger) &&
    Number.isFinite(sampleRate) &&
    sampleRate > 0 &&
    (channelCount === 1 || channelCount === 2);
  if (!isValid) throw new RangeError('invalid PCM generation, timeline, processing or channel configuration');
  return {
    sourceGeneration,
    timelineRevision,
    processingRevision,
    sampleRate,
    channelCount,
    startSample,
    nextSequence,
  };
}

export function createAudioPcmStream(input: PcmStreamConfigurationInput): AudioPcmStream {
  let configuration = configurationOf(input);
  let nextSample = configuration.startSample;
  let nextSequence = configuration.nextSequence;
  let processedFrames = 0;
  let sourceFrames = 0;
  let sourceEndSample: number | null = null;
  let phase: PcmStreamPhase = 'running';
  let fault: string | null = null;

  // Leaves the phase, cursor and counts as they are, so the producer can go on with the right
  // block.
  function refuse(reason: PcmRefusalReason): PcmAdmissionResult {
    return { accepted: false, reason };
  }

  // Keeps the cursor and counts, so a reading still tells how far the stream came before it broke.
  function discontinue(reason: string): PcmAdmissionResult {
    phase = 'discontinuous';
    fault = reason;
    return { accepted: false, reason, discontinuity: true };
  }

  // A missing record gives undefined for the first field, which can't equal a checked generation,
  // so the later fields are never read from null.
  function belongsHere(record: PcmStreamIdentity | null | undefined): boolean {
    return (
      record?.sourceGeneration === configuration.sourceGeneration &&
      record.timelineRevision === configuration.timelineRevision &&
      record.processingRevision === configuration.processingRevision
    );
  }

  function assertNotProcessing(): void {
    if (phase === 'processing') throw new Error('PCM processing cannot re-enter session lifecycle');
  }

  // Looks at the block alone and not at its place in the stream. The sum of start and length is
  // checked too, because the cursor will take that value and must stay an exact integer.
  function isWellFormed(block: PcmBlock): boolean {
    const { sequence, startSample, frameCount, channels } = block;
    if (!nonnegativeInteger(sequence) || !nonnegativeInteger(startSample)) return false;
    if (!isPositiveProtocolInteger(frameCount) || !Number.isSafeInteger(startSample + frameCount))
      return false;
    if (block.sampleRate !== configuration.sampleRate) return false;
    if (block.channelCount !== configuration.channelCount) return false;
    if (!Array.isArray(channels) || channels.length !== configuration.channelCount) return false;
    for (const channel of channels) if (!isFinitePcmChannel(channel, frameCount)) return false;
    return true;
  }

  return {
    accept(block, processor) {
      // Identity comes first, so a late block of an earlier run is turned away without breaking
      // the present one, however malformed it is.
      if (!belongsHere(block)) return refuse('generation-mismatch');
      // The phase itself serves as the reason: paused, processing or discontinuous.
      if (phase !== 'running' && phase !== 'draining') return refuse(phase);
      if (!isWellFormed(block)) return discontinue('invalid-pcm');
      const { sequence, startSample, frameCount } = block;
      // Old blocks are sorted out before the test for gaps, otherwise a harmless repeat would
      // break the stream. With the cursor at 8, four samples from 4 end at 8 and are stale, while
      // four from 6 reach 10 and count as an overlap.
      if (sequence < nextSequence) return refuse('duplicate');
      if (startSample + frameCount <= nextSample) return refuse('stale-block');
      if (sequence !== nextSequence || startSample !== nextSample)
        return discontinue('sample-gap-or-overlap');
      // This can't change while the processor runs, because an end marker throws during
      // processing; it is still right when the counts are updated below.
      const hasEnded = sourceEndSample !== null;
      const isSilence = block.postSourceSilence === true;
      if (hasEnded && !isSilence) return refuse('source-ended');
      // Silence needs both an accepted end and zeros in every channel; a block that only claims to
      // be silent breaks the stream.
      if (isSilence && !(hasEnded && block.channels.every(isSilent)))
        return discontinue('invalid-post-source-silence');
      // Thrown before the phase changes, so a wrong argument leaves the stream as it was.
      if (typeof processor !== 'function') throw new TypeError('a synchronous PCM processor is required');
      if (!Number.isSafeInteger(processedFrames + frameCount) || !Number.isSafeInteger(sequence + 1))
        return discontinue('cursor-overflow');

      // Set before the call, so that anything the processor does to this stream is caught as
      // re-entry.
      phase = 'processing';
      try {
        assertSynchronousResult(processor(block), 'PCM processing must finish synchronously');
      } catch (error) {
        // The processor may have consumed part of the block, so the stream can't offer it again;
        // it breaks and the error goes on to the caller.
        discontinue('processing-failed');
        throw error;
      }
      nextSample = startSample + frameCount;
      nextSequence = sequence + 1;
      processedFrames += frameCount;
      // Total frames also count the silence; source frames stop at the end, and their difference
      // is the silence taken.
      if (!hasEnded) sourceFrames += frameCount;
      phase = hasEnded ? 'draining' : 'running';
      return { accepted: true, processedFrames };
    },

    // Does nothing to a paused or broken stream, so a break can't be hidden by a pause.
    pause() {
      assertNotProcessing();
      if (phase === 'running' || phase === 'draining') phase = 'paused';
    },

    // A marker must name exactly the sample and sequence expected next, or blocks were lost before
    // the end. It is also taken while paused; the phase then stays paused and resuming leads to
    // draining.
    end(marker) {
      assertNotProcessing();
      if (!belongsHere(marker)) return refuse('generation-mismatch');
      if (sourceEndSample !== null) return refuse('source-ended');
      if (phase === 'discontinuous') return refuse('discontinuous');
      if (marker.startSample !== nextSample || marker.nextSequence !== nextSequence)
        return discontinue('end-cursor-mismatch');
      sourceEndSample = nextSample;
      if (phase === 'running') phase = 'draining';
      return { accepted: true, processedFrames };
    },

    // Breaks the stream from any phase but processing, and a later reason replaces an earlier
    // fault.
    invalidate(reason = 'capture-fault') {
      assertNotProcessing();
      return discontinue(reason);
    },

    resume(cursor) {
      assertNotProcessing();
      // The cursor may stay or move forward but not back, which would let samples in twice. A
      // forward jump leaves the counts alone, so processed frames can be fewer than the distance
      // covered.
      const isMonotonic =
        nonnegativeInteger(cursor?.startSample) &&
        cursor.startSample >= nextSample &&
        nonnegativeInteger(cursor.nextSequence) &&
        cursor.nextSequence >= nextSequence;
      if (phase !== 'paused' || !isMonotonic)
        throw new RangeError('resume requires a paused stream and a monotonic capture cursor');
      nextSample = cursor.startSample;
      nextSequence = cursor.nextSequence;
      phase = sourceEndSample === null ? 'running' : 'draining';
    },

    reset(next) {
      assertNotProcessing();
      const nextConfiguration = configurationOf(next);
      // Going from timeline 1, processing 9 to timeline 2, processing 0 is newer, since the
      // timeline differs first. If nothing differs there is no key and the reset is refused. Both
      // checks come before the first assignment, so a refused reset changes nothing.
      const key = IDENTITY_KEYS.find((field) => nextConfiguration[field] !== configuration[field]);
      if (!key || nextConfiguration[key] < configuration[key])
        throw new RangeError('reset requires a newer source/timeline/processing revision');
      configuration = nextConfiguration;
      nextSample = configuration.startSample;
      nextSequence = configuration.nextSequence;
      processedFrames = 0;
      sourceFrames = 0;
      sourceEndSample = null;
      fault = null;
      phase = 'running';
    },

    // The live sequence overrides the one in the configuration, while startSample remains where
    // the run began.
    read: () => ({
      ...configuration,
      nextSequence,
      nextSample,
      processedFrames,
      sourceFrames,
      postSourceFrames: processedFrames - sourceFrames,
      sourceEndSample,
      phase,
      fault,
    }),
  };
}

function isSilent(channel: PcmChannel): boolean {
  for (let index = 0; index < channel.length; index++) if (channel[index] !== 0) return false;
  return true;
}
