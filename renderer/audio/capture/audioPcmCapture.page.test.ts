/*
 * Feeds noise through the capture node in an offline context and checks what arrives back on the
 * page's thread. The helper wires noise, tap and spies together and starts the render; each test
 * supplies its own block consumer. Blocks and events come as port messages, so the tests wait for
 * them after rendering.
 */
import { expect, test, vi } from 'vitest';
import { createNoise } from '../testing/waveFile';
import { createAudioPcmCapture, type PcmCaptureBlock } from './audioPcmCapture';

const configuration = { sourceGeneration: 1, timelineRevision: 0, processingRevision: 0, channelCount: 2 };

/** Renders noise through a tap, which is quicker than sound and just as exact. */
async function renderNoise(onBlock: (block: PcmCaptureBlock) => void) {
  const context = new OfflineAudioContext(2, 4096, 48000);
  const noise = createNoise(4096);
  const buffer = new AudioBuffer({ numberOfChannels: 2, length: 4096, sampleRate: 48000 });
  for (const [channel, samples] of noise.entries())
    buffer.copyToChannel(samples as Float32Array<ArrayBuffer>, channel);
  const source = new AudioBufferSourceNode(context, { buffer });
  const onEvent = vi.fn();
  // The end lies inside a quantum, since 3000 is no multiple of 128, so the cut must be exact to
  // the sample.
  const initialInterval = { startFrame: 640, endFrame: 3000 };
  const capture = await createAudioPcmCapture({
    context,
    source,
    configuration,
    onBlock,
    onEvent,
    initialInterval,
  });
  // Started at frame 0 with equal rates, so index n of the noise is frame n of the context.
  source.start();
  await context.startRendering();
  return { capture, noise, onEvent };
}

test('the tap on the audio thread hands over the commanded frames, block by block', async () => {
  const left: number[] = [];
  const { capture, noise, onEvent } = await renderNoise(({ channels, postSourceSilence, release }) => {
    // Blocks after frame 3000 are silence and would spoil the comparison.
    if (!postSourceSilence) left.push(...channels[0]!);
    release();
  });
  await vi.waitFor(() => expect(onEvent.mock.calls.map(([{ type }]) => type)).toEqual(['started', 'ended']));
  expect(left).toEqual([...noise[0]!.subarray(640, 3000)]);
  expect(capture.read()).toMatchObject({ phase: 'draining', inFlight: 0, failure: null });
  capture.dispose();
  expect(() => capture.pause()).toThrow('PCM capture is disposed');
});

test('a consumer that fails ends the capture with its reason', async () => {
  const { capture, onEvent } = await renderNoise(() => {
    throw new Error('full');
  });
  await vi.waitFor(() => expect(capture.read().failure).toBe('consumer-error: full'));
  // Disposal turns other phases into closed but leaves a fault standing.
  expect(capture.read()).toMatchObject({ phase: 'faulted', disposed: true });
  expect(onEvent).toHaveBeenLastCalledWith(expect.objectContaining({ reason: 'consumer-error: full' }));
});
