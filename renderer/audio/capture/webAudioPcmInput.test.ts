/*
 * Checks how the PCM input turns times into frames and passes commands on to its capture. A fake
 * capture made of spies stands in for the audio thread, so the tests see the exact arguments that
 * would reach it, and a real abort signal plays the part of the caller who gives up.
 */
import { expect, test, vi } from 'vitest';
import { nextWebAudioPcmFrame, scheduledFrame } from './audioFrames';
import { openWebAudioPcmInput } from './webAudioPcmInput';

// Each expected frame is a multiple of 128, the render quantum of Web Audio. At 1.0001 s and 48000
// Hz the clock stands at frame 48004.8, and the answer 48640 is 380 quanta.
test.each([
  [512, 0, 48000, undefined],
  [48512, 1, 48000, 0.01],
  [48640, 1.0001, 48000, undefined],
  // A device that takes a thousand frames at once is a thousand frames ahead of every command.
  [96000 + 1024, 1, 96000, 0.01],
])('frame %d is the next exact one after %d s at %d Hz', (frame, currentTime, sampleRate, baseLatency) => {
  expect(nextWebAudioPcmFrame({ currentTime, sampleRate, baseLatency })).toBe(frame);
});

const epoch = {
  protocolVersion: 3,
  sourceGeneration: 2,
  workerGeneration: 1,
  timelineRevision: 0,
  processingRevision: 0,
  sampleRate: 48000,
  channelCount: 2,
  startSample: 0,
} as const;

function openInput(endTime?: number) {
  const capture = {
    start: vi.fn(),
    resume: vi.fn(),
    pause: vi.fn(),
    end: vi.fn(),
    dispose: vi.fn(),
    read: vi.fn(),
  };
  const aborting = new AbortController();
  const input = openWebAudioPcmInput({
    context: { sampleRate: 48000, currentTime: 1 } as BaseAudioContext,
    source: {} as AudioNode,
    endTime,
    signal: aborting.signal,
    createCapture: async () => capture,
  });
  const { signal } = aborting;
  const prepare = (change: object = {}) =>
    input.prepare({ epoch: { ...epoch, ...change }, pcmPort: {} as MessagePort, signal, onEvent() {} });
  return { input, capture, prepare, abort: () => aborting.abort() };
}

test('commands carry the frames of their boundaries, and an end never comes before the start', async () => {
  // An end at 0.5 s is frame 24000, which lies before the start at 48512, so the plan lifts it to
  // the start.
  const { input, capture, prepare } = openInput(0.5);
  const plan = input.planStart();
  expect(plan).toEqual({ boundary: scheduledFrame(48512), endBoundary: scheduledFrame(48512) });
  expect(() => input.start(plan.boundary)).toThrow('PCM input is not prepared');
  await prepare();
  input.start(plan.boundary);
  // Frame 100 is raised to 48512 in the same way, by the start frame that the input remembers.
  input.end?.(scheduledFrame(100));
  input.pause?.();
  expect(capture.start).toHaveBeenCalledWith({ contextFrame: 48512 });
  expect(capture.end).toHaveBeenCalledWith({ contextFrame: 48512 });
  expect(capture.pause).toHaveBeenCalledWith(undefined);
  expect(() => input.resume?.({ type: 'next-callback' })).toThrow('scheduled frame boundary');
  await expect(prepare()).rejects.toThrow('PCM input cannot be prepared again');
});

test('what is given up while it is being prepared leaves nothing behind', async () => {
  const { capture, prepare, abort } = openInput();
  // Preparing runs up to its wait for the capture before `abort` is called, so the capture arrives
  // only after the input is closed.
  const preparation = prepare();
  abort();
  await expect(preparation).rejects.toThrow('PCM input preparation was cancelled');
  expect(capture.dispose).toHaveBeenCalledOnce();
  await expect(openInput().prepare({ sampleRate: 44100 })).rejects.toThrow('PCM input epoch format changed');
});
