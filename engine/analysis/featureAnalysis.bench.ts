/*
 * Measures how long the feature worker takes for one stereo block, next to the time of the bare
 * Fourier transforms it is compared with. Each round fills the sample buffers, reloads the
 * transform inputs, and then times the two parts one after the other. Medians, the time budget and
 * the ratio are printed; no speed is asserted, so a slow run fails only through the timeout.
 */
import { test } from 'vitest';
import {
  CAVITY_ACOUSTIC_DEFAULTS,
  createFeatureWorkerState,
  createRealFftPlan,
  executeRealFft,
  initializeFeatureWorker,
  PCM_LOAN_BUFFER_BYTES,
  PCM_LOAN_FRAMES,
  processFeatureWorkerPcm,
} from '#engine';
import { GENERATED_SOUNDS } from '../../tests/sounds/generatedSounds';

const BLOCKS = 3000;
const WARM_UP_BLOCKS = 500;

/**
 * Sorts a copy and takes the upper middle for an even count: 3000 blocks less 500 for warming up
 * leave 2500 times, and index 1250 is read.
 */
const median = (times: number[]) => times.toSorted((left, right) => left - right)[times.length >> 1]!;

test.each([48000, 96000])(
  'a stereo block at %i Hz, from samples to packet',
  { timeout: 60_000 },
  (sampleRate) => {
    const epoch = { sourceGeneration: 1, workerGeneration: 1, timelineRevision: 0, processingRevision: 0 };
    const state = createFeatureWorkerState();
    initializeFeatureWorker(state, {
      type: 'init',
      protocolVersion: 3,
      ...epoch,
      configuration: {
        ...epoch,
        boundaryMode: 'neumann',
        cavityAcousticScale: CAVITY_ACOUSTIC_DEFAULTS,
        sampleRate,
        channelCount: 2,
      },
    });
    // What no implementation could do without: per channel, four transforms for the water and one for the spectrum.
    const plans = [2048, 4096, 4096, 2048, 2048].map((size) => createRealFftPlan(size));
    const signals = plans.map(({ size }) => Float64Array.from({ length: size }, (_, n) => Math.sin(n * n)));

    const blockTimes: number[] = [];
    const transformTimes: number[] = [];
    const buffers = [0, 1].map(() => new ArrayBuffer(PCM_LOAN_BUFFER_BYTES));
    for (let sequence = 0; sequence < BLOCKS; sequence++) {
      // Blocks follow each other without a gap, so the chord runs on smoothly from one to the
      // next.
      const startSample = sequence * PCM_LOAN_FRAMES;
      for (const [channel, buffer] of buffers.entries()) {
        const samples = new Float32Array(buffer);
        for (let index = 0; index < samples.length; index++)
          samples[index] = GENERATED_SOUNDS.chord((startSample + index) / sampleRate, channel);
      }
      // A transform leaves its result in `plan.real`, so the inputs are loaded anew each round,
      // before the clock starts.
      for (const [index, plan] of plans.entries()) plan.real.set(signals[index]!);

      const start = performance.now();
      const { admission } = processFeatureWorkerPcm(state, {
        type: 'pcm',
        protocolVersion: 3,
        ...epoch,
        sampleRate,
        channelCount: 2,
        slot: 0,
        sequence,
        startSample,
        frameCount: PCM_LOAN_FRAMES,
        postSourceSilence: false,
        buffers,
      });
      const between = performance.now();
      // The flag is true for the plans at 1, 3 and 4 and false for those at 0 and 2.
      for (let channel = 0; channel < 2; channel++)
        for (const [index, plan] of plans.entries()) executeRealFft(plan, index % 3 === 1 || index === 3);
      const end = performance.now();
      // A refused block would be timed without its full work, so it ends the run.
      if (!admission.accepted) throw new Error(admission.reason);
      if (sequence < WARM_UP_BLOCKS) continue;
      blockTimes.push(between - start);
      transformTimes.push(end - between);
    }
    const [block, transforms] = [median(blockTimes), median(transformTimes)];
    // The milliseconds of sound in a block: 512 frames last about 10.7 ms at 48000 Hz and 5.3 ms
    // at 96000 Hz.
    const budget = (1000 * PCM_LOAN_FRAMES) / sampleRate;
    console.log(
      `block of 512 stereo frames at ${sampleRate} Hz: median ${block.toFixed(2)} ms of ${budget.toFixed(1)} ms; ` +
        `bare transforms ${transforms.toFixed(2)} ms, ratio ${(block / transforms).toFixed(1)}`,
    );
  },
);
