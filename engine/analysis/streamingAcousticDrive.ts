/*
 * Takes sound in pieces of any length and hands it on in blocks of at most 512 frames, with the
 * constant part removed. With active water, the input fills a ring, and every 512 frames the
 * latest 2048 are transformed and added, weighted, into a second ring; a frame leaves it once no
 * later projection can reach it. Without water, sound goes straight to the pending block. Both
 * paths end in flush, which filters the block and lends it to the consumer. The running totals
 * inputFrames and preparedFrames give every position in the rings.
 */
import type { CavityAcousticScale } from '../acoustics/cavityDefaults';
import { createAcousticDcBlocker } from './acousticDcBlocker';
import type { PcmChannel } from './pcmChannel';
import { isFinitePcmChannel } from './pcmChannel';
import { assertSynchronousResult } from './synchronousResult';
import { createWaterAcousticFrameTransform, WATER_FRAME_SIZE } from './waterAcousticFrameTransform';

const FRAME_SIZE = WATER_FRAME_SIZE;
const HOP_SIZE = 512;
/**
 * Up to 2560 places are in use at once: the 2048 of the frame just added and up to 512 before them
 * that haven't come out yet. A ring of one frame would let these overlap.
 */
const SUM_RING_SIZE = 2 * FRAME_SIZE;

/** Which prepared frames a block holds, and how much sound had to come in before they were complete. */
interface PreparedBlockInfo {
  /**
   * Counted from the start of the stream, not of the current call.
   */
  readonly startFrame: number;
  readonly frameCount: number;
  /**
   * The input total at which the last frame of the block could come out, whatever the lengths of
   * the calls.
   */
  readonly availableAfterInputFrame: number;
}

/** Takes prepared sound while it is called; the blocks are only lent and are written over afterwards. */
type PreparedAudioConsumer = (blocks: readonly Float64Array[], info: PreparedBlockInfo) => unknown;

export interface AcousticDriveStatus {
  /**
   * A drive that has faulted stays so; another one has to be created.
   */
  readonly phase: 'running' | 'processing' | 'faulted';
  readonly active: boolean;
  readonly inputFrames: number;
  readonly preparedFrames: number;
  readonly delayFrames: number;
  /**
   * After a completed call this is 0 without water, and with water the smaller of 2048 and the
   * frames taken in.
   */
  readonly pendingFrames: number;
}

/**
 * Prepares sound for the cavity's modes: through nonlinear water, where a pressure is declared, and without its
 * constant part. Each frame goes in once and comes out once, in order; the water holds the last 2048 back.
 */
export interface StreamingAcousticDrive {
  /**
   * Needs exactly channelCount channels of equal length with finite samples. The consumer may be
   * called several times or not at all, and must neither call process again nor return a promise.
   */
  process(channels: readonly PcmChannel[], emit: PreparedAudioConsumer): void;
  read(): AcousticDriveStatus;
}

export function createStreamingAcousticDrive({
  sampleRate,
  channelCount,
  cavityAcousticScale,
}: {
  readonly sampleRate: number;
  readonly channelCount: number;
  readonly cavityAcousticScale?: Partial<CavityAcousticScale> | null;
}): StreamingAcousticDrive {
  // The filter carries its state from block to block, so blocks have to pass through it once and
  // in order.
  const blocker = createAcousticDcBlocker({ sampleRate, channelCount });
  const water = createWaterAcousticFrameTransform({ sampleRate, cavityAcousticScale });
  const { active } = water;
  const delayFrames = active ? FRAME_SIZE : 0;

  const perChannel = (length: number) => Array.from({ length: channelCount }, () => new Float64Array(length));
  const inputRings = perChannel(active ? FRAME_SIZE : 0);
  const sumRings = perChannel(active ? SUM_RING_SIZE : 0);
  const projected = perChannel(active ? FRAME_SIZE : 0);
  const workFrame = new Float64Array(active ? FRAME_SIZE : 0);
  const pending = perChannel(HOP_SIZE);
  const filtered = perChannel(HOP_SIZE);
  // The weights rise from 0 at the frame's first place to 1 at its middle and fall again, so
  // neighbouring frames blend into each other.
  const synthesisWeights = Float64Array.from(
    { length: FRAME_SIZE },
    (_, index) => 0.5 - 0.5 * Math.cos((2 * Math.PI * index) / FRAME_SIZE),
  );
  // Four frames overlap everywhere; their weights add up to this.
  const weightSums = Float64Array.from({ length: HOP_SIZE }, (_, index) => {
    // For index 0 the places 0, 512, 1024 and 1536 weigh 0, 0.5, 1 and 0.5, which makes 2.
    let sum = 0;
    for (let place = index; place < FRAME_SIZE; place += HOP_SIZE) sum += synthesisWeights[place]!;
    return sum;
  });

  let phase: AcousticDriveStatus['phase'] = 'running';
  let inputFrames = 0;
  let preparedFrames = 0;
  let pendingCount = 0;

  function assertRunning(emit: PreparedAudioConsumer): void {
    if (typeof emit !== 'function') throw new TypeError('preparation requires a consumer of prepared audio');
    if (phase !== 'running') throw new Error(`acoustic preparation is ${phase}`);
  }

  function flush(emit: PreparedAudioConsumer): void {
    if (pendingCount === 0) return;
    const count = pendingCount;
    // A full block is lent as it is; a shorter one as a view, so that the consumer doesn't see
    // what is left of earlier blocks behind it.
    const lend = (blocks: Float64Array[]) =>
      count === HOP_SIZE ? blocks : blocks.map((block) => block.subarray(0, count));
    const blocks = lend(filtered);
    blocker.process(lend(pending), blocks);
    const info: PreparedBlockInfo = {
      startFrame: preparedFrames - count,
      frameCount: count,
      availableAfterInputFrame: preparedFrames + delayFrames,
    };
    assertSynchronousResult(emit(blocks, info), 'prepared audio must be consumed synchronously');
    pendingCount = 0;
  }

  /** Projects the last 2048 frames and adds them, weighted, to what overlapping frames have left. */
  function projectFrame(): void {
    const start = inputFrames - FRAME_SIZE;
    // At the first projection 512 frames are in, so start is -1536 and firstPlace 1536. Skipping
    // the places before the sound also keeps the slot below from turning negative.
    const firstPlace = Math.max(0, -start);
    // The place to be written next holds the oldest frame. With 2560 frames in, that is 512:
    // frames 512 to 2047 lie from there on, and 2048 to 2559 before it.
    const oldest = inputFrames % FRAME_SIZE;
    let inputEnergy = 0;
    let projectedEnergy = 0;
    for (let channel = 0; channel < channelCount; channel++) {
      const ring = inputRings[channel]!;
      // Before the first sound the ring still holds its zeros.
      workFrame.set(ring.subarray(oldest));
      workFrame.set(ring.subarray(0, oldest), FRAME_SIZE - oldest);
      const energies = water.transform(workFrame, projected[channel]!);
      inputEnergy += energies.inputEnergy;
      projectedEnergy += energies.projectedEnergy;
    }
    // Sound that went in but left no energy behind would make the gain below infinite.
    const isLost = inputEnergy > 0 && !(projectedEnergy > 0);
    if (!Number.isFinite(inputEnergy) || !Number.isFinite(projectedEnergy) || isLost)
      throw new RangeError('invalid shared nonlinear frame energy');
    // One gain for all channels keeps the energy of the frame and the balance between them.
    const gain = inputEnergy > 0 ? Math.sqrt(inputEnergy / projectedEnergy) : 0;
    // A second pass, because the gain is known only when the energies of all channels have been
    // added up.
    for (let channel = 0; channel < channelCount; channel++) {
      const sums = sumRings[channel]!;
      const frame = projected[channel]!;
      let slot = (start + firstPlace) % SUM_RING_SIZE;
      for (let place = firstPlace; place < FRAME_SIZE; place++) {
        sums[slot]! += frame[place]! * gain * synthesisWeights[place]!;
        slot = slot + 1 === SUM_RING_SIZE ? 0 : slot + 1;
      }
    }
  }

  function completeFrames(end: number, emit: PreparedAudioConsumer): void {
    while (preparedFrames < end) {
      // Stops where the pending block is full, so that it can be flushed before more is written.
      const count = Math.min(end - preparedFrames, HOP_SIZE - pendingCount);
      for (let channel = 0; channel < channelCount; channel++) {
        const sums = sumRings[channel]!;
        const block = pending[channel]!;
        let slot = preparedFrames % SUM_RING_SIZE;
        for (let index = 0; index < count; index++) {
          // The ring's length is a multiple of 512, so the slot alone tells which weight sum
          // belongs to the frame.
          block[pendingCount + index] = sums[slot]! / weightSums[slot % HOP_SIZE]!;
          // The slot serves again 4096 frames later, and projections add to what they find there.
          sums[slot] = 0;
          slot = slot + 1 === SUM_RING_SIZE ? 0 : slot + 1;
        }
      }
      // Both totals must be raised before flush, which works out startFrame from them.
      preparedFrames += count;
      pendingCount += count;
      if (pendingCount === HOP_SIZE) flush(emit);
    }
  }

  /** Copies frames from a place in the channels into rings or blocks, which begin at `target`. */
  function copyFrames(
    channels: readonly PcmChannel[],
    from: number,
    count: number,
    destinations: readonly Float64Array[],
    target: number,
  ): void {
    for (let channel = 0; channel < channelCount; channel++) {
      const source = channels[channel]!;
      const destination = destinations[channel]!;
      for (let index = 0; index < count; index++) destination[target + index] = source[from + index]!;
    }
  }

  return {
    process(channels, emit) {
      assertRunning(emit);
      // Missing channels give NaN, which fails the integer check below and ends in the same error
      // as other bad input.
      const length = channels?.[0]?.length ?? Number.NaN;
      const isComplete =
        channels?.length === channelCount &&
        Number.isSafeInteger(inputFrames + length) &&
        channels.every((channel) => isFinitePcmChannel(channel, length));
      if (!isComplete) throw new TypeError('preparation requires complete finite mono/stereo PCM');
      // Refuses a call from within the consumer, which would change the rings and counts this call
      // is using.
      phase = 'processing';
      try {
        for (let from = 0; from < length; ) {
          // Up to the next place where a frame is projected or a block is full.
          const room = active ? HOP_SIZE - (inputFrames % HOP_SIZE) : HOP_SIZE - pendingCount;
          // Without water, 700 frames go in as 512 and 188. With water, a call that starts at
          // input frame 1 first takes 511, up to the next multiple of 512.
          const count = Math.min(length - from, room);
          if (active) {
            copyFrames(channels, from, count, inputRings, inputFrames % FRAME_SIZE);
            inputFrames += count;
            if (inputFrames % HOP_SIZE === 0) projectFrame();
            // Later projections begin no earlier than this point, so the sums before it are final.
            // With 2560 frames in, frames 0 to 511 come out.
            completeFrames(Math.max(0, inputFrames - FRAME_SIZE), emit);
          } else {
            copyFrames(channels, from, count, pending, pendingCount);
            inputFrames += count;
            preparedFrames += count;
            pendingCount += count;
            if (pendingCount === HOP_SIZE) flush(emit);
          }
          from += count;
        }
        // Sends out a partly filled block too, so that finished frames never wait for the next
        // call and pendingCount starts each call at 0.
        flush(emit);
        phase = 'running';
      } catch (error) {
        // Rings, totals and filter may have stopped halfway, so there is no way back to running.
        phase = 'faulted';
        throw error;
      }
    },

    read: () => ({
      phase,
      active,
      inputFrames,
      preparedFrames,
      delayFrames,
      pendingFrames: inputFrames - preparedFrames,
    }),
  };
}
