// AIFF holds the same samples as a WAV file behind another header, most of them with their bytes the other way round.

/** How AIFF-C names the samples that it doesn't compress; plain AIFF has no name for its own. */
const ENCODINGS: Readonly<Record<string, { readonly isFloat: boolean; readonly isSwapped: boolean }>> = {
  NONE: { isFloat: false, isSwapped: true },
  twos: { isFloat: false, isSwapped: true },
  sowt: { isFloat: false, isSwapped: false },
  fl32: { isFloat: true, isSwapped: true },
  FL32: { isFloat: true, isSwapped: true },
};
const WAVE_HEADER_BYTES = 44;
const LARGEST_SAMPLE_BITS = 32;
/** A file has a handful; one that never comes to its sound is damaged. */
const CHUNKS_LIMIT = 1000;
/** So much is turned around at once, while the picture goes on moving. */
const PIECE_BYTES = 2 ** 22;

const readText = (view: DataView, at: number) =>
  String.fromCharCode(...[0, 1, 2, 3].map((index) => view.getUint8(at + index)));

const readView = async (file: Blob, from: number, to: number) =>
  new DataView(await file.slice(from, to).arrayBuffer());

async function isAiffFile(file: Blob): Promise<boolean> {
  const view = await readView(file, 0, 12);
  return (
    view.byteLength === 12 && readText(view, 0) === 'FORM' && ['AIFF', 'AIFC'].includes(readText(view, 8))
  );
}

/** An extended float: a sign, 15 bits of exponent, and 64 bits of which the first is the one before the point. */
function readSampleRate(view: DataView, at: number): number {
  const exponent = (view.getUint16(at) & 0x7fff) - 16383;
  return view.getUint32(at + 2) * 2 ** (exponent - 31) + view.getUint32(at + 6) * 2 ** (exponent - 63);
}

/** Where the parts of the file lie, by their names. */
async function findChunks(file: Blob) {
  const chunks = new Map<string, { readonly at: number; readonly length: number }>();
  let at = 12;
  for (let count = 0; count < CHUNKS_LIMIT && at + 8 <= file.size; count++) {
    const view = await readView(file, at, at + 8);
    const length = view.getUint32(4);
    chunks.set(readText(view, 0), { at: at + 8, length: Math.min(length, file.size - at - 8) });
    at += 8 + length + (length % 2);
  }
  return chunks;
}

function writeWaveHeader(format: {
  readonly isFloat: boolean;
  readonly channels: number;
  readonly sampleRate: number;
  readonly sampleBytes: number;
  readonly length: number;
}): ArrayBuffer {
  const { isFloat, channels, sampleRate, sampleBytes, length } = format;
  const header = new DataView(new ArrayBuffer(WAVE_HEADER_BYTES));
  const write = (at: number, text: string) =>
    [...text].forEach((letter, index) => void header.setUint8(at + index, letter.charCodeAt(0)));
  write(0, 'RIFF');
  header.setUint32(4, WAVE_HEADER_BYTES - 8 + length, true);
  write(8, 'WAVEfmt ');
  header.setUint32(16, 16, true);
  header.setUint16(20, isFloat ? 3 : 1, true);
  header.setUint16(22, channels, true);
  header.setUint32(24, sampleRate, true);
  header.setUint32(28, sampleRate * channels * sampleBytes, true);
  header.setUint16(32, channels * sampleBytes, true);
  header.setUint16(34, sampleBytes * 8, true);
  write(36, 'data');
  header.setUint32(40, length, true);
  return header.buffer;
}

function reverseEach(sampleBytes: number, samples: Uint8Array): void {
  for (let start = 0; start + sampleBytes <= samples.length; start += sampleBytes)
    for (let low = start, high = start + sampleBytes - 1; low < high; low++, high--) {
      const byte = samples[low]!;
      samples[low] = samples[high]!;
      samples[high] = byte;
    }
}

/** The same sound as a WAV file, which every browser plays; null when there is none in it. */
export async function convertAiffToWave(file: Blob): Promise<Blob | null> {
  if (!(await isAiffFile(file))) return null;
  const chunks = await findChunks(file);
  const [common, sound] = [chunks.get('COMM'), chunks.get('SSND')];
  if (!common || common.length < 18 || !sound || sound.length < 8) return null;
  const format = await readView(file, common.at, common.at + Math.min(common.length, 22));
  const encoding = ENCODINGS[format.byteLength === 22 ? readText(format, 18) : 'NONE'];
  const channels = format.getUint16(0);
  const bits = format.getUint16(6);
  if (!encoding || channels === 0 || bits === 0 || bits > LARGEST_SAMPLE_BITS) return null;

  const sampleBytes = Math.ceil(bits / 8);
  const frameBytes = channels * sampleBytes;
  const start = sound.at + 8 + (await readView(file, sound.at, sound.at + 4)).getUint32(0);
  const available = Math.max(0, sound.at + sound.length - start);
  const length = Math.min(format.getUint32(2) * frameBytes, available);
  const sampleRate = Math.round(readSampleRate(format, 8));
  const parts: BlobPart[] = [
    writeWaveHeader({ isFloat: encoding.isFloat, channels, sampleRate, sampleBytes, length }),
  ];
  const pieceBytes = Math.ceil(PIECE_BYTES / frameBytes) * frameBytes;
  for (let at = 0; at < length; at += pieceBytes) {
    const piece = file.slice(start + at, start + Math.min(at + pieceBytes, length));
    const samples = new Uint8Array(await piece.arrayBuffer());
    if (encoding.isSwapped) reverseEach(sampleBytes, samples);
    // A WAV file has no sign in samples of one byte.
    if (sampleBytes === 1) for (let index = 0; index < samples.length; index++) samples[index]! ^= 0x80;
    // The browser may keep it on the disk, as the page could not.
    parts.push(new Blob([samples]));
  }
  return new Blob(parts);
}
