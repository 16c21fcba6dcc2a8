/*
 * Runs the analysis in a page with a real worker and real message ports. A generated sound is
 * written into buffers that travel to the worker and come back with its credits, which call for
 * the next stretch. One test checks that a pure tone ends up in the shell of its own frequency,
 * the other that a broken sample surfaces as a failure with its reason. The runtime is shared with
 * the hook that disposes it after each test.
 */
import { afterEach, expect, test } from 'vitest';
import {
  type CompleteAudioFeatureModel,
  createPcmInputFormat,
  PCM_LOAN_BUFFER_BYTES,
  PCM_LOAN_FRAMES,
  type PcmInputEpoch,
  type PcmInputEvent,
  type PcmRecycleCredit,
  type PreparedPcmInput,
} from '#engine';
import { GENERATED_SOUNDS, type GeneratedSound, tone } from '../../tests/sounds/generatedSounds';
import { type AudioFeatureRuntime, createAudioFeatureRuntime } from './audioFeatureRuntime';
import type { PcmAnalysisConsumer, PcmAnalysisSession } from './pcmAnalysisConsumer';

const SAMPLE_RATE = 48000;

/** Plays a generated sound into a real worker, as fast as its credits come back. */
function createGeneratedInput(sound: GeneratedSound): PreparedPcmInput {
  let epoch: PcmInputEpoch;
  let port: MessagePort;
  let emit: (event: PcmInputEvent) => void = () => {};
  let sequence = 0;

  // Fills one buffer per channel with the next stretch of sound and hands them over. Just one loan
  // is under way at a time, which is why its slot can stay 0.
  function lend(buffers: ArrayBuffer[]): void {
    const startSample = sequence * PCM_LOAN_FRAMES;
    for (const [channel, buffer] of buffers.entries())
      new Float32Array(buffer).forEach((_, index, samples) => {
        // Time is counted from the first sample of the stream, so the wave runs on without a jump
        // from one loan to the next.
        samples[index] = sound((startSample + index) / SAMPLE_RATE, channel);
      });
    const loan = {
      type: 'pcm',
      ...epoch,
      slot: 0,
      sequence,
      startSample,
      frameCount: PCM_LOAN_FRAMES,
      buffers,
    };
    // The buffers are transferred, not copied: they are unusable here until a credit brings them
    // back.
    port.postMessage(loan, buffers);
    sequence += 1;
  }

  return {
    format: createPcmInputFormat({ sampleRate: SAMPLE_RATE, channelCount: 2 }),
    connection: { recycleMode: 'transfer' },
    prepare(preparation) {
      ({ epoch, pcmPort: port, onEvent: emit } = preparation);
      port.onmessage = ({ data }: MessageEvent<PcmRecycleCredit>) => {
        // A refused loan isn't followed by another, so the sound stops there.
        if (data.accepted.accepted) lend([...data.buffers!]);
      };
    },
    planStart: () => ({ boundary: { type: 'next-callback' } }),
    start() {
      emit({ type: 'started' });
      lend([0, 1].map(() => new ArrayBuffer(PCM_LOAN_BUFFER_BYTES)));
    },
    stop: () => {},
    // Disposal may come before preparation, when there is no port yet.
    dispose: () => port?.close(),
    // The input's clock stands still, so no model goes stale however slow the worker is.
    readProgress: () => ({ livenessTimeMs: 0 }),
  };
}

let runtime: AudioFeatureRuntime;
afterEach(() => runtime.dispose());

function startRuntime(createWorker?: () => Worker): PcmAnalysisConsumer {
  let consumer: PcmAnalysisConsumer | null = null;
  const audioSession: PcmAnalysisSession = {
    bindPcmConsumer(bound) {
      consumer = bound;
      return () => {};
    },
    reconnectPcmAnalysis: () => {},
    getAnalysisSampleRate: () => SAMPLE_RATE,
  };
  runtime = createAudioFeatureRuntime({}, { audioSession, createWorker });
  runtime.start();
  // Starting the runtime binds the consumer within the same call, so it is set by now.
  return consumer!;
}

const source = (sound: GeneratedSound, sessionId: number, onFailure?: (reason: string) => void) => ({
  sourceSession: { kind: 'file', phase: 'ready', sessionId, timelineRevision: 0 } as const,
  openInput: () => createGeneratedInput(sound),
  onFailure,
});

test('a worker turns sound from a port into the loudest shells', async () => {
  const consumer = startRuntime();
  const heard = new Promise<CompleteAudioFeatureModel>((resolve) => {
    // Waits for a later frame, so that the tone has had time to build up in its shell.
    runtime.subscribeObservations((model) => model.observation.frameId === 60 && resolve(model));
  });
  expect(await consumer.prepare(source(tone(710.4), 1))).toBe(true);
  expect(consumer.begin()).toBe(true);
  const { observation, topology } = await heard;
  // The moments form a square matrix, row by row, and its diagonal holds the energies: with 5
  // shells, shell 2 is at 2 * 6 = 12.
  const energies = [...topology.naturalFrequenciesHz].map(
    (_, shell) => observation.pressureMoments[shell * (topology.shellCount + 1)]!,
  );
  // (0, 0, 6) sounds at 710.4 Hz.
  const loudest = energies.indexOf(Math.max(...energies));
  expect(topology.naturalFrequenciesHz[loudest]).toBeCloseTo(710.4, 9);
  expect(runtime.getStatus()).toMatchObject({ state: 'ready', phase: 'running', rejectedPacketCount: 0 });
});

test('a worker that fails says why', async () => {
  const consumer = startRuntime();
  const failed = new Promise((resolve) => {
    // The first tenth of a second is sound, so the worker is already at work when the NaN samples
    // arrive.
    const broken: GeneratedSound = (time) => (time > 0.1 ? Number.NaN : GENERATED_SOUNDS.chord(time, 0));
    consumer.prepare(source(broken, 1, resolve)).then(() => consumer.begin());
  });
  expect(await failed).toBe('invalid-pcm');
  expect(runtime.getStatus()).toMatchObject({ state: 'failed', phase: 'faulted', reason: 'invalid-pcm' });
});
