import { expect, test, vi } from 'vitest';
import { createNoise, createWaveFile } from '../testing/waveFile';
import { createSoundDecoder } from './soundDecoder';

const context = new OfflineAudioContext(2, 1, 48000);
const addressOf = (file: Blob) => URL.createObjectURL(file);
const always = () => true;

function openDecoder() {
  let decoding = 0;
  const decode = vi.fn(async (bytes: ArrayBuffer) => {
    expect(++decoding).toBe(1);
    const buffer = await context.decodeAudioData(bytes);
    decoding -= 1;
    return buffer;
  });
  return {
    decode,
    decoder: createSoundDecoder({ readSampleRate: () => 48000, readLoadedBytes: () => 0, decode }),
  };
}

/** Two channels of 16-bit samples, high byte first, at 48000 Hz. */
function createAiffFile(samples: readonly (readonly [number, number])[], bits = 16): Blob {
  const view = new DataView(new ArrayBuffer(54 + samples.length * 4));
  const write = (at: number, text: string) =>
    [...text].forEach((letter, index) => void view.setUint8(at + index, letter.charCodeAt(0)));
  write(0, 'FORM');
  view.setUint32(4, view.byteLength - 8);
  write(8, 'AIFFCOMM');
  view.setUint32(16, 18);
  view.setUint16(20, 2);
  view.setUint32(22, samples.length);
  view.setUint16(26, bits);
  view.setUint16(28, 16383 + 15);
  view.setUint32(30, 48000 * 2 ** 16);
  write(38, 'SSND');
  view.setUint32(42, 8 + samples.length * 4);
  samples.forEach(([left, right], frame) => {
    view.setInt16(54 + frame * 4, left);
    view.setInt16(56 + frame * 4, right);
  });
  return new Blob([view]);
}

test('AIFF is heard as it was written', async () => {
  const { decoder } = openDecoder();
  const sound = await decoder.read(
    addressOf(
      createAiffFile([
        [16384, -16384],
        [256, 1],
      ]),
    ),
    always,
  );
  const channels = [0, 1].map((channel) =>
    [...sound!.buffer!.getChannelData(channel)].map((sample) => Math.round(sample * 32767.5)),
  );
  expect(sound!.buffer!.sampleRate).toBe(48000);
  expect(channels).toEqual([
    [16384, 256],
    [-16384, 1],
  ]);
  for (const damaged of [new Blob(['FORM....AIFF....']), createAiffFile([[1, 2]], 0)])
    await expect(decoder.read(addressOf(damaged), always)).rejects.toThrow('AIFF');
});

test('what was prepared is decoded once, and never two at a time', async () => {
  const { decoder, decode } = openDecoder();
  const [first, next, dropped] = [1, 2, 3].map((seconds) =>
    addressOf(createWaveFile(createNoise(48000 * seconds), 48000)),
  );
  const reading = decoder.read(first!, always);
  void decoder.prepare(dropped!);
  const preparing = decoder.prepare(next!);
  expect((await reading)!.buffer!.duration).toBe(1);
  const taken = decoder.read(next!, always);
  await preparing;
  expect((await taken)!.buffer!.duration).toBe(2);
  expect(decode).toHaveBeenCalledTimes(2);
  expect(await decoder.read(first!, () => false)).toBeNull();
});

test('a file too long to be decoded is read while it plays', async () => {
  vi.spyOn(navigator as Navigator & { deviceMemory: number }, 'deviceMemory', 'get').mockReturnValue(0.001);
  const readWhole = vi.spyOn(Response.prototype, 'arrayBuffer');
  const { decoder } = openDecoder();
  const sound = await decoder.read(addressOf(createWaveFile(createNoise(48000 * 10), 48000)), always);
  expect(sound!.element!.duration).toBeCloseTo(10);
  expect(readWhole).not.toHaveBeenCalled();
  vi.restoreAllMocks();
});
