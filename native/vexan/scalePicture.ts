/** Pixels of four bytes each, row after row from the top. */
export interface Picture {
  readonly width: number;
  readonly height: number;
  readonly bytes: Uint8Array;
}

const texelsOf = ({ bytes }: Picture) =>
  new Uint32Array(bytes.buffer, bytes.byteOffset, bytes.byteLength / 4);

const OPAQUE = 0xff000000;
/** Every second channel, so that sums have room between them. */
const OUTER = 0xff00ff;
const INNER = 0x00ff00;

/** The rounded mean of two pixels, all channels at once. */
const meanOfTwo = (a: number, b: number) => (a | b) - (((a ^ b) & 0xfefefefe) >>> 1);

function meanOfFour(a: number, b: number, c: number, d: number): number {
  const outer = (a & OUTER) + (b & OUTER) + (c & OUTER) + (d & OUTER) + 0x020002;
  const inner = (a & INNER) + (b & INNER) + (c & INNER) + (d & INNER) + 0x000200;
  return ((outer >>> 2) & OUTER) | ((inner >>> 2) & INNER);
}

/** Makes a picture smaller: each new pixel is the mean of those that it covers. */
export function scalePicture(source: Picture, target: Picture): void {
  const { width, height } = source;
  const texels = texelsOf(source);
  const made = texelsOf(target);
  const columns = Uint32Array.from({ length: target.width + 1 }, (_, x) =>
    Math.floor((x * width) / target.width),
  );
  let at = 0;
  for (let y = 0; y < target.height; y++) {
    const top = Math.floor((y * height) / target.height) * width;
    const bottom = Math.floor(((y + 1) * height) / target.height) * width;
    const rows = (bottom - top) / width;
    for (let x = 0; x < target.width; x++) {
      const left = columns[x]!;
      const right = columns[x + 1]!;
      const first = top + left;
      const area = rows * (right - left);
      // Most previews are more than half as large as the program: these three make nearly all of their pixels.
      if (area === 1) made[at++] = texels[first]! | OPAQUE;
      else if (area === 2) {
        const second = rows === 1 ? first + 1 : first + width;
        made[at++] = meanOfTwo(texels[first]!, texels[second]!) | OPAQUE;
      } else if (area === 4 && rows === 2) {
        const below = first + width;
        made[at++] =
          meanOfFour(texels[first]!, texels[first + 1]!, texels[below]!, texels[below + 1]!) | OPAQUE;
      } else made[at++] = meanOfMany(texels, width, top, bottom, left, right);
    }
  }
}

function meanOfMany(
  texels: Uint32Array,
  width: number,
  top: number,
  bottom: number,
  left: number,
  right: number,
): number {
  let [first, second, third] = [0, 0, 0];
  for (let row = top; row < bottom; row += width) {
    for (let index = row + left; index < row + right; index++) {
      const texel = texels[index]!;
      first += texel & 0xff;
      second += (texel >> 8) & 0xff;
      third += (texel >> 16) & 0xff;
    }
  }
  const area = ((bottom - top) / width) * (right - left);
  const mean = (sum: number) => ((sum + (area >> 1)) / area) | 0;
  return OPAQUE | (mean(third) << 16) | (mean(second) << 8) | mean(first);
}
