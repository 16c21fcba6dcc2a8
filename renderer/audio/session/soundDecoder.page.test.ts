/*
 * Checks in a browser page that files become sound: decoded whole where there is room, played from
 * an element where there is not, and short or refused when damaged. No test shares a decoder with
 * another, and real decoding runs behind a spy that counts. Two tests start several requests
 * before they await the first, as the decoder's queue and its prepared file depend on that order.
 */
import { expect, test, vi } from 'vitest';
import { createSilentFlac } from '../testing/flacFile';
import { createNoise, createWaveFile } from '../testing/waveFile';
import { createSoundDecoder } from './soundDecoder';

const context = new OfflineAudioContext(2, 1, 48000);
const addressOf = (file: Blob) => URL.createObjectURL(file);
const always = () => true;

/**
 * Gives a decoder that takes `loadedBytes` to be in use already. The count falls again when a
 * decode settles, failed or not, so one that starts while another runs sees 2 and is rejected.
 */
function openDecoder(loadedBytes = 0) {
  let decoding = 0;
  const decode = vi.fn(async (bytes: ArrayBuffer) => {
    expect(++decoding).toBe(1);
    return context.decodeAudioData(bytes).finally(() => (decoding -= 1));
  });
  return {
    decode,
    decoder: createSoundDecoder({ readSampleRate: () => 48000, readLoadedBytes: () => loadedBytes, decode }),
  };
}

/** Two channels of 16-bit samples, high byte first, at 48000 Hz. */
function createAiffFile(samples: readonly (readonly [number, number])[], bits = 16): Blob {
  // 54 bytes come before the samples: 12 for the form, 26 for the COMM part and 16 for the head of
  // SSND. A frame takes 4 bytes, whatever `bits` says.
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
  // The rate is an 80-bit float: 48000 is about 1.46 * 2 ** 15, and 16383 is the bias of the
  // exponent. The leading 1 is stored too, so the upper half of the mantissa is 48000 * 2 ** 16.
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
  // The factor lies between 32767 and 32768, so either scale rounds back to what was written:
  // 16384 / 32768 * 32767.5 is 16383.75, which gives 16384.
  const channels = [0, 1].map((channel) =>
    [...sound!.buffer!.getChannelData(channel)].map((sample) => Math.round(sample * 32767.5)),
  );
  expect(sound!.buffer!.sampleRate).toBe(48000);
  expect(channels).toEqual([
    [16384, 256],
    [-16384, 1],
  ]);
});

const tone = async (format: string) =>
  new Uint8Array(
    await (await fetch(new URL(`../testing/formats/tone.${format}`, import.meta.url))).arrayBuffer(),
  );
const silence = Array.from({ length: 48000 }, () => [0, 0] as const);

/** Of each kind of file, where it says how much there is in it. */
test.each<[string, number, number, () => Promise<Uint8Array<ArrayBuffer>> | Uint8Array<ArrayBuffer>]>([
  ['wav', 40, 44, async () => new Uint8Array(await createWaveFile(createNoise(1000), 48000).arrayBuffer())],
  ['aiff', 42, 46, async () => new Uint8Array(await createAiffFile(silence).arrayBuffer())],
  ['flac', 22, 26, () => createSilentFlac(1, 1)],
  ['mp3', 49, 53, () => tone('mp3')],
  ['aac', 3, 6, () => tone('aac')],
  ['m4a', 36, 40, () => tone('m4a')],
  ['ogg', 3522, 3530, () => tone('ogg')],
  ['opus', 127, 135, () => tone('opus')],
  ['webm', 41, 48, () => tone('webm')],
])('a damaged %s file is short or refused, and the next one plays', async (_, from, to, create) => {
  const { decoder } = openDecoder();
  const whole = await create();
  const sizes = [0, 127, 255].map((value) => whole.slice().fill(value, from, to));
  for (const bytes of [whole.slice(0, whole.length / 2), whole.slice(0, 50), new Uint8Array(), ...sizes]) {
    // A refusal counts as 0 seconds, and so does a sound that comes as an element, since its
    // buffer is null.
    const sound = await decoder.read(addressOf(new Blob([bytes])), always).catch(() => null);
    expect(sound?.buffer?.duration ?? 0).toBeLessThan(2);
  }
  expect((await decoder.read(addressOf(new Blob([whole])), always))!.buffer!.length).toBeGreaterThan(0);
});

test('an AIFF file whose samples have no size, or whose parts never end, is refused', async () => {
  const { decoder } = openDecoder();
  // After the 12 bytes of the form come only zeros, which read as 131072 empty parts of 8 bytes
  // each.
  const endless = new Blob(['FORM....AIFF', new Uint8Array(2 ** 20)]);
  for (const damaged of [createAiffFile(silence, 0), endless])
    await expect(decoder.read(addressOf(damaged), always)).rejects.toThrow('Unable to decode');
});

test('silence without end is never decoded, whatever the file says of its length', async () => {
  const { decoder, decode } = openDecoder();
  const hours = 12;
  // The true length, none, and one far too short. Twelve hours at 48000 Hz, with six channels of 4
  // bytes, would take some 50 GB, against a budget of 2 GiB at most.
  for (const announced of [hours * 3600, 0, 5]) {
    const file = new Blob([createSilentFlac(hours * 3600, announced)]);
    const { element } = (await decoder.read(addressOf(file), always))!;
    expect(element!.duration).toBeGreaterThanOrEqual(announced);
    expect(element!.currentTime).toBe(0);
  }
  expect(decode).not.toHaveBeenCalled();
});

test('what was prepared is decoded once, and never two at a time', async () => {
  const { decoder, decode } = openDecoder();
  const [first, next, dropped] = [1, 2, 3].map((seconds) =>
    addressOf(createWaveFile(createNoise(48000 * seconds), 48000)),
  );
  // Nothing is awaited yet, so all three stand in the queue. Preparing `next` drops `dropped`,
  // which is unwanted when its turn comes and is neither fetched nor decoded.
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

test.each([
  [
    'opened',
    () =>
      vi.spyOn(globalThis, 'fetch').mockImplementationOnce(
        async (_, options) =>
          new Promise((_resolve, reject) => {
            options!.signal!.addEventListener('abort', () => reject(options!.signal!.reason));
          }),
      ),
  ],
  ['measured', () => vi.spyOn(HTMLMediaElement.prototype, 'src', 'set').mockImplementationOnce(() => {})],
])('a file that hangs while it is %s makes room once nobody wants it', async (_, hang) => {
  const { decoder } = openDecoder();
  const [stuck, next] = [1, 2].map((seconds) =>
    addressOf(createWaveFile(createNoise(48000 * seconds), 48000)),
  );
  const hanging = hang();
  let isWanted = true;
  const preparing = decoder.prepare(stuck!);
  const reading = decoder.read(stuck!, () => isWanted);
  // Only a reading that has had its turn can hang. Given up earlier, it would return null before
  // it opened anything, and no abort would be needed.
  await vi.waitFor(() => expect(hanging).toHaveBeenCalled());
  isWanted = false;
  // This request finds the current reading unwanted and aborts it, so both promises for the stuck
  // file resolve instead of failing.
  expect((await decoder.read(next!, always))!.buffer!.duration).toBe(2);
  expect(await reading).toBeNull();
  await preparing;
  vi.restoreAllMocks();
});

test('a file for which there is no room is read while it plays', async () => {
  const readWhole = vi.spyOn(Response.prototype, 'arrayBuffer');
  const wave = addressOf(createWaveFile(createNoise(48000), 48000));
  expect((await openDecoder().decoder.read(wave, always))!.buffer!.duration).toBe(1);
  expect(readWhole).toHaveBeenCalledOnce();
  // The budget is at most 2 ** 31 bytes, a quarter of 8 GiB, so with that much loaded not even one
  // second fits.
  expect((await openDecoder(2 ** 31).decoder.read(wave, always))!.element!.duration).toBe(1);
  // This leaves a budget of some 268 kB, while one second is reckoned at 48000 * 6 * 4 = 1152000
  // bytes.
  vi.spyOn(navigator as Navigator & { deviceMemory: number }, 'deviceMemory', 'get').mockReturnValue(0.001);
  for (const file of [createWaveFile(createNoise(48000), 48000), createAiffFile(silence)]) {
    const sound = await openDecoder().decoder.read(addressOf(file), always);
    expect(sound!.element!.duration).toBe(1);
  }
  expect(readWhole).toHaveBeenCalledOnce();
  vi.restoreAllMocks();
});
