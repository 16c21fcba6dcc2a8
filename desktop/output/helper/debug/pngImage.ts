import { inflateSync } from 'node:zlib';

/** A decoded picture: rows of pixels from the top, each with the same number of bytes. */
interface RawImage {
  readonly width: number;
  readonly height: number;
  readonly pixels: Uint8Array;
}

const SIGNATURE = '89504e470d0a1a0a';
/** How many bytes a pixel has by the kind of colour: grey, colour, grey with alpha, colour with alpha. */
const CHANNELS: Readonly<Record<number, number>> = { 0: 1, 2: 3, 4: 2, 6: 4 };

/** The neighbour that comes nearest to what both of them and their corner foretell. */
function predict(left: number, above: number, corner: number): number {
  const guess = left + above - corner;
  const [toLeft, toAbove, toCorner] = [left, above, corner].map((value) => Math.abs(guess - value)) as [
    number,
    number,
    number,
  ];
  if (toLeft <= toAbove && toLeft <= toCorner) return left;
  return toAbove <= toCorner ? above : corner;
}

/** Reads PNG files as browsers write them: eight bits a channel, without interlacing. */
export function decodePng(file: Uint8Array): RawImage {
  const bytes = Buffer.from(file.buffer, file.byteOffset, file.byteLength);
  if (bytes.toString('hex', 0, 8) !== SIGNATURE) throw new Error('This is no PNG file.');
  const parts: Buffer[] = [];
  for (let at = 8; at + 12 <= bytes.length; at += 12 + bytes.readUInt32BE(at))
    if (bytes.toString('latin1', at + 4, at + 8) === 'IDAT')
      parts.push(bytes.subarray(at + 8, at + 8 + bytes.readUInt32BE(at)));
  const [width, height] = [bytes.readUInt32BE(16), bytes.readUInt32BE(20)];
  const [depth, colorType, , , interlace] = bytes.subarray(24, 29);
  const channels = CHANNELS[colorType!];
  if (depth !== 8 || !channels || interlace !== 0) throw new Error('This kind of PNG file is not read here.');

  const rowBytes = width * channels;
  const filtered = inflateSync(Buffer.concat(parts));
  const pixels = new Uint8Array(rowBytes * height);
  for (let y = 0; y < height; y++) {
    const filter = filtered[y * (rowBytes + 1)]!;
    const from = y * (rowBytes + 1) + 1;
    const to = y * rowBytes;
    for (let x = 0; x < rowBytes; x++) {
      const left = x >= channels ? pixels[to + x - channels]! : 0;
      const above = y > 0 ? pixels[to + x - rowBytes]! : 0;
      const corner = x >= channels && y > 0 ? pixels[to + x - rowBytes - channels]! : 0;
      const foretold =
        filter === 1
          ? left
          : filter === 2
            ? above
            : filter === 3
              ? (left + above) >> 1
              : filter === 4
                ? predict(left, above, corner)
                : 0;
      pixels[to + x] = filtered[from + x]! + foretold;
    }
  }
  return { width, height, pixels };
}
