// AIFF holds the same samples as a WAV file behind another header, most of them with their bytes the other way round.

/** How AIFF-C names the samples that it doesn't compress; plain AIFF has no name for its own. */
const ENCODINGS: Readonly<Record<string, { readonly isFloat: boolean; readonly isSwapped: boolean }>> = {
  NONE: { isFloat: false, isSwapped: true },
  twos: { isFloat: false, isSwapped: true },
  sowt: { isFloat: false, isSwapped: false },
  fl32: { isFloat: true, isSwapped: true },
  FL32: { isFloat: true, isSwapped: true },
  fl64: { isFloat: true, isSwapped: true },
};
const WAVE_HEADER_BYTES = 44;

const readText = (view: DataView, at: number) =>
  String.fromCharCode(...[0, 1, 2, 3].map((index) => view.getUint8(at + index)));

export function isAiffFile(bytes: ArrayBuffer): boolean {
  const view = new DataView(bytes);
  return view.byteLength > 12 && readText(view, 0) === 'FORM' && ['AIFF', 'AIFC'].includes(readText(view, 8));
}

/** An extended float: a sign, 15 bits of exponent, and 64 bits of which the first is the one before the point. */
function readSampleRate(view: DataView, at: number): number {
  const exponent = (view.getUint16(at) & 0x7fff) - 16383;
  return view.getUint32(at + 2) * 2 ** (exponent - 31) + view.getUint32(at + 6) * 2 ** (exponent - 63);
}

/** The same sound as a WAV file, which every browser decodes. */
export function convertAiffToWave(bytes: ArrayBuffer): ArrayBuffer {
  const view = new DataView(bytes);
  const chunks = new Map<string, { at: number; length: number }>();
  for (let at = 12; at + 8 <= view.byteLength; ) {
    const length = view.getUint32(at + 4);
    chunks.set(readText(view, at), { at: at + 8, length: Math.min(length, view.byteLength - at - 8) });
    at += 8 + length + (length % 2);
  }
  const common = chunks.get('COMM');
  const sound = chunks.get('SSND');
  const name = common && common.length >= 22 ? readText(view, common.at + 18) : 'NONE';
  const encoding = ENCODINGS[name];
  if (!common || common.length < 18 || !sound || sound.length < 8 || !encoding)
    throw new Error('This AIFF file holds no sound that can be decoded');

  const channels = view.getUint16(common.at);
  const bits = view.getUint16(common.at + 6);
  if (bits < 1 || bits > 64) throw new Error('This AIFF file has no samples of a size that exists');
  const sampleRate = Math.round(readSampleRate(view, common.at + 8));
  const sampleBytes = Math.ceil(bits / 8);
  const frameBytes = channels * sampleBytes;
  const start = sound.at + 8 + view.getUint32(sound.at);
  const available = Math.max(0, sound.at + sound.length - start);
  const length = Math.min(view.getUint32(common.at + 2) * frameBytes, available);

  const wave = new Uint8Array(WAVE_HEADER_BYTES + length);
  const header = new DataView(wave.buffer);
  const write = (at: number, text: string) =>
    wave.set(
      [...text].map((letter) => letter.charCodeAt(0)),
      at,
    );
  write(0, 'RIFF');
  header.setUint32(4, wave.length - 8, true);
  write(8, 'WAVEfmt ');
  header.setUint32(16, 16, true);
  header.setUint16(20, encoding.isFloat ? 3 : 1, true);
  header.setUint16(22, channels, true);
  header.setUint32(24, sampleRate, true);
  header.setUint32(28, sampleRate * frameBytes, true);
  header.setUint16(32, frameBytes, true);
  header.setUint16(34, sampleBytes * 8, true);
  write(36, 'data');
  header.setUint32(40, length, true);

  const samples = wave.subarray(WAVE_HEADER_BYTES);
  samples.set(new Uint8Array(bytes, start, length));
  if (encoding.isSwapped)
    for (let at = 0; at + sampleBytes <= length; at += sampleBytes)
      samples.subarray(at, at + sampleBytes).reverse();
  // A WAV file has no sign in samples of one byte.
  if (sampleBytes === 1) for (let at = 0; at < length; at++) samples[at]! ^= 0x80;
  return wave.buffer;
}
