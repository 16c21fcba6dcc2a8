import type { CapturedBlock } from './contract';

export const SAMPLE_RATE = 48000;
const CHANNELS = 2;
const FRAME_BYTES = CHANNELS * Float32Array.BYTES_PER_ELEMENT;
/** A stream that has sent nothing for so long is held, and the others go on without it. */
const PATIENCE_MS = 100;
/** After a moment in which this process stood still, no more silence than this is made up for. */
const LONGEST_SILENCE_MS = 40;

/** One stream's samples, left and right in turn, until they are mixed. */
interface Tributary {
  samples: Float32Array;
  frames: number;
  /** The beginning of a frame whose end hasn't come yet. */
  rest: Buffer;
  heardAtMs: number;
  hasEnded: boolean;
}

/** Frames that wait to be read; `offset` of them are gone. */
interface MixedBlock {
  readonly left: Float32Array;
  readonly right: Float32Array;
  readonly atMs: number;
  offset: number;
}

/**
 * Adds up streams that come and go into one without gaps. While any stream flows, its frames set the pace, so that none
 * is lost or made up; while none does, the clock sets it, with silence.
 */
export function createStreamMixer(now: () => number = () => performance.now()) {
  const tributaries = new Set<Tributary>();
  const mixed: MixedBlock[] = [];
  let capturedFrames = 0;
  let readFrames = 0;
  let mixedAtMs = now();

  function countDueFrames(atMs: number): number {
    const flowing = [...tributaries].filter(
      ({ hasEnded, heardAtMs }) => !hasEnded && atMs - heardAtMs < PATIENCE_MS,
    );
    if (flowing.length > 0) return Math.min(...flowing.map(({ frames }) => frames));
    const leftOver = Math.max(0, ...[...tributaries].map(({ frames }) => frames));
    if (leftOver > 0) return leftOver;
    return Math.floor((Math.min(atMs - mixedAtMs, LONGEST_SILENCE_MS) * SAMPLE_RATE) / 1000);
  }

  function mix(): void {
    const atMs = now();
    const count = countDueFrames(atMs);
    if (count <= 0) return;
    const left = new Float32Array(count);
    const right = new Float32Array(count);
    for (const tributary of tributaries) {
      const { samples, frames } = tributary;
      const taken = Math.min(count, frames);
      for (let frame = 0; frame < taken; frame++) {
        left[frame]! += samples[CHANNELS * frame]!;
        right[frame]! += samples[CHANNELS * frame + 1]!;
      }
      samples.copyWithin(0, CHANNELS * taken, CHANNELS * frames);
      tributary.frames -= taken;
      if (tributary.hasEnded && tributary.frames === 0) tributaries.delete(tributary);
    }
    mixed.push({ left, right, atMs, offset: 0 });
    capturedFrames += count;
    mixedAtMs = atMs;
  }

  return {
    addStream() {
      const tributary: Tributary = {
        samples: new Float32Array(SAMPLE_RATE / 10),
        frames: 0,
        rest: Buffer.alloc(0),
        heardAtMs: Number.NEGATIVE_INFINITY,
        hasEnded: false,
      };
      tributaries.add(tributary);
      return {
        write(bytes: Buffer): void {
          const all = tributary.rest.length > 0 ? Buffer.concat([tributary.rest, bytes]) : bytes;
          const frames = Math.floor(all.length / FRAME_BYTES);
          tributary.rest = Buffer.from(all.subarray(frames * FRAME_BYTES));
          const start = CHANNELS * tributary.frames;
          const end = start + CHANNELS * frames;
          if (end > tributary.samples.length) {
            const larger = new Float32Array(2 * end);
            larger.set(tributary.samples);
            tributary.samples = larger;
          }
          for (let at = start; at < end; at++)
            tributary.samples[at] = all.readFloatLE((at - start) * Float32Array.BYTES_PER_ELEMENT);
          tributary.frames += frames;
          tributary.heardAtMs = now();
          mix();
        },
        end: () => void (tributary.hasEnded = true),
      };
    },
    mix,
    readCounters: () => ({ capturedFrames: BigInt(capturedFrames), readFrames: BigInt(readFrames) }),
    read(left: Float32Array, right: Float32Array): CapturedBlock {
      const startSample = BigInt(readFrames);
      const atMs = mixed[0]?.atMs ?? now();
      let frameCount = 0;
      while (mixed[0] && frameCount < left.length) {
        const block = mixed[0];
        const end = Math.min(block.left.length, block.offset + left.length - frameCount);
        left.set(block.left.subarray(block.offset, end), frameCount);
        right.set(block.right.subarray(block.offset, end), frameCount);
        frameCount += end - block.offset;
        block.offset = end;
        if (end === block.left.length) mixed.shift();
      }
      readFrames += frameCount;
      const ageNs = Math.max(0, now() - atMs) * 1e6;
      return {
        frameCount,
        startSample,
        ageNs,
        hostTimeNs: process.hrtime.bigint() - BigInt(Math.round(ageNs)),
      };
    },
  };
}
