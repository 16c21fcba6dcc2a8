/*
 * Drives the capture tap without an audio thread: a fake port collects what it posts, and a
 * hand-moved frame counter stands in for the audio clock. Commands go straight to the tap, and
 * rendering advances one quantum at a time, so a test decides exactly which frames come before a
 * command. Since each sample holds its own frame number, a lost, repeated or shifted frame shows
 * up in the values themselves.
 */
import { describe, expect, test } from 'vitest';
import type { PcmLifecycleEvent, PcmLoanMessage } from '#engine';
import { createPcmCaptureTap, type PcmCaptureCommand, type PcmCaptureOptions } from './pcmCaptureTap';

const QUANTUM = 128;
/**
 * Few enough that a fourth block without a return exhausts the pool.
 */
const SLOTS = 3;

/** Runs a tap over a signal whose every sample is the number of its frame, negative on the right. */
function runTap(options: Partial<PcmCaptureOptions> = {}) {
  const loans: (PcmLoanMessage & { left: number[]; right: number[] })[] = [];
  const events: PcmLifecycleEvent[] = [];
  let frame = 0;
  let clockLag = 0;
  const tap = createPcmCaptureTap({
    options: {
      sourceGeneration: 1,
      timelineRevision: 0,
      processingRevision: 0,
      channelCount: 2,
      slotCount: SLOTS,
      slotFrames: 512,
      ...options,
    },
    sampleRate: 48000,
    readFrame: () => frame - clockLag,
    nodePort: {
      postMessage(message, transfer = []) {
        // Cloning with the transfer list detaches the tap's buffers, as a real port would, so the
        // tap cannot go on using memory it has lent out.
        const posted = structuredClone(message as PcmLoanMessage | PcmLifecycleEvent, { transfer });
        if (posted.type !== 'pcm') {
          events.push(posted);
          return;
        }
        // A block cut short by a pause or an end fills only part of its buffer, so just the first
        // frameCount samples count.
        const [left, right] = posted.buffers.map((buffer) => [
          ...new Float32Array(buffer).subarray(0, posted.frameCount),
        ]);
        loans.push({ ...posted, left: left!, right: right! });
      },
    },
  });
  // Reads the counter at each call, so the samples follow the true frame even while the reported
  // clock lags.
  const signal = () =>
    [1, -1].map((sign) => Float32Array.from({ length: QUANTUM }, (_, i) => sign * (frame + i)));
  return {
    loans,
    events,
    command: (type: string, fields: object = {}) => tap.command({ ...fields, type } as PcmCaptureCommand),
    giveBack({ slot, sequence, buffers } = loans.at(-1)!) {
      tap.command({ type: 'recycle', slot, sequence, buffers });
    },
    /** Renders up to that frame; false as soon as the tap has finished. */
    renderTo(end: number, input: () => Float32Array[] = signal): boolean {
      // Stopping on false leaves the counter at the quantum the tap refused.
      for (; frame < end; frame += QUANTUM) if (!tap.render(input(), QUANTUM)) return false;
      return true;
    },
    // Moves clock and signal on without rendering, which the tap sees as lost frames.
    skip(frames: number) {
      frame += frames;
    },
    holdClock(frames: number) {
      clockLag = frames;
    },
  };
}

const frames = (from: number, to: number) => Array.from({ length: to - from }, (_, index) => from + index);

test('captures exactly from the start to the pause, and from the resume to the end, then silence', () => {
  const tap = runTap();
  tap.command('start', { contextFrame: 640 });
  tap.renderTo(768);
  tap.command('pause', { contextFrame: 1200 });
  tap.renderTo(1280);
  tap.command('resume', { contextFrame: 1408 });
  tap.command('end', { contextFrame: 1500 });
  tap.renderTo(1408);
  // The run yields four blocks from three slots, so those lent so far must come back before the
  // silence is sent.
  for (const loan of tap.loans) tap.giveBack(loan);
  tap.renderTo(2048);

  expect(tap.loans.map(({ left }) => left)).toEqual([
    frames(640, 1152),
    frames(1152, 1200),
    frames(1408, 1500),
    Array(512).fill(0),
  ]);
  expect(tap.loans[2]!.right[0]).toBe(-1408);
  // The start sample counts captured frames only, while the context frame follows the clock. The
  // pause comes after 1200 - 640 = 560 samples, so the resume at frame 1408 carries on at 560, and
  // the end at 1500 lands on 560 + 92 = 652.
  expect(tap.loans.map((loan) => [loan.sequence, loan.startSample, loan.contextFrame])).toEqual([
    [0, 0, 640],
    [1, 512, 1152],
    [2, 560, 1408],
    [3, 652, 1500],
  ]);
  expect(tap.loans.map(({ postSourceSilence }) => postSourceSilence)).toEqual([false, false, false, true]);
  expect(tap.events.map((event) => [event.type, event.contextFrame, event.startSample, event.phase])).toEqual(
    [
      ['started', 640, 0, 'running'],
      ['paused', 1200, 560, 'paused'],
      ['resumed', 1408, 560, 'running'],
      ['ended', 1500, 652, 'draining'],
    ],
  );
});

test('a known interval needs no command, and a pause before its end takes the end back', () => {
  // The pause at 256 cancels the end at 512, so after the resume the capture runs past it without
  // an ended event.
  const tap = runTap({ initialInterval: { startFrame: 0, endFrame: 512, pauseFrame: 256 } });
  tap.renderTo(512);
  tap.command('resume');
  tap.renderTo(1024);
  expect(tap.events.map(({ type }) => type)).toEqual(['started', 'paused', 'resumed']);
});

test('one channel feeds both', () => {
  const tap = runTap();
  tap.command('start');
  tap.renderTo(512, () => [new Float32Array(QUANTUM).fill(0.5)]);
  expect(tap.loans[0]!.left).toEqual(Array(512).fill(0.5));
  expect(tap.loans[0]!.right).toEqual(tap.loans[0]!.left);
});

test('a clock that stood still for a quantum is no gap', () => {
  const tap = runTap();
  tap.command('start', { contextFrame: 0 });
  tap.renderTo(256);
  // The quantum at frame 256 now reads 128, the same as the one before it; the next reads 384
  // again, a jump of two quanta that must not count as a gap.
  tap.holdClock(QUANTUM);
  tap.renderTo(384);
  tap.holdClock(0);
  tap.renderTo(512);
  expect(tap.loans[0]!.left).toEqual(frames(0, 512));
  expect(tap.events).toHaveLength(1);
});

test('commands that come too late take effect at once', () => {
  const tap = runTap();
  tap.renderTo(1024);
  tap.command('start', { contextFrame: 512 });
  tap.command('end', { contextFrame: 900 });
  // The repeated end adds no second event.
  tap.command('end', { contextFrame: 900 });
  tap.renderTo(1152);
  tap.command('pause', { contextFrame: 1100 });
  tap.renderTo(1280);
  // Start and end were both due before frame 1024, so both happen there; the pause, due at 1100,
  // happens at 1152, where the next quantum begins.
  expect(tap.events.map((event) => [event.type, event.contextFrame])).toEqual([
    ['started', 1024],
    ['ended', 1024],
    ['paused', 1152],
  ]);
});

describe('ends for good with', () => {
  const started = (tap: ReturnType<typeof runTap>) => {
    tap.command('start');
    tap.renderTo(512);
  };
  // Each key is the very reason the tap must report after the steps beside it.
  const cases: Record<string, (tap: ReturnType<typeof runTap>) => void> = {
    'invalid-command': (tap) => tap.command('pause'),
    'late-or-invalid-command': (tap) => tap.command('start', { contextFrame: 0.5 }),
    'invalid-resume': (tap) => {
      started(tap);
      tap.command('pause');
      tap.renderTo(640);
      // By then 512 samples have been captured, so a resume that claims sample 0 contradicts the
      // count.
      tap.command('resume', { startSample: 0 });
    },
    'context-frame-gap': (tap) => {
      started(tap);
      tap.skip(128);
      tap.renderTo(1024);
    },
    'missing-input': (tap) => {
      tap.command('start');
      tap.renderTo(128, () => []);
    },
    'channel-layout': (tap) => {
      tap.command('start');
      tap.renderTo(128, () => Array(6).fill(new Float32Array(QUANTUM)));
    },
    'invalid-pcm': (tap) => {
      tap.command('start');
      tap.renderTo(128, () => [new Float32Array(QUANTUM).fill(Number.NaN)]);
    },
    'pool-exhausted': (tap) => {
      tap.command('start');
      // Four full blocks with none given back, one more than there are slots.
      tap.renderTo((SLOTS + 1) * 512);
    },
    'invalid-recycle': (tap) => {
      started(tap);
      tap.giveBack();
      // The same loan returned twice, when its slot is no longer out.
      tap.giveBack();
    },
    'invalid-pcm-connection': (tap) => tap.command('connect-pcm', { port: new MessageChannel().port1 }),
  };
  test.each(Object.entries(cases))('"%s"', (reason, provoke) => {
    const tap = runTap();
    provoke(tap);
    expect(tap.events.at(-1)).toMatchObject({ type: 'fault', reason, phase: 'faulted' });
    const count = tap.events.length;
    tap.command('start');
    // The first render already returns false, so the loop ends at once however far the target, and
    // the late start adds no event.
    expect(tap.renderTo(1_000_000)).toBe(false);
    expect(tap.events).toHaveLength(count);
  });
});

test('an end may be repeated, and only a whole epoch is accepted', () => {
  const tap = runTap();
  tap.command('start', { contextFrame: 0 });
  tap.command('end', { contextFrame: 256 });
  tap.command('end', { contextFrame: 256 });
  tap.renderTo(512);
  // Repeating the end is accepted both while it is pending and after it has happened.
  tap.command('end', { contextFrame: 256 });
  expect(tap.events.map(({ type }) => type)).toEqual(['started', 'ended']);
  expect(() => runTap({ sourceGeneration: 0 })).toThrow('invalid PCM capture configuration');
  // The tap itself runs at 48000, so options naming another rate are refused.
  expect(() => runTap({ sampleRate: 44100 })).toThrow('invalid PCM capture configuration');
});
