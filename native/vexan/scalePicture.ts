/** Pixels of four bytes each, row after row from the top. */
export interface Picture {
  readonly width: number;
  readonly height: number;
  readonly bytes: Uint8Array;
}

const texelsOf = ({ bytes }: Picture) =>
  new Uint32Array(bytes.buffer, bytes.byteOffset, bytes.byteLength / 4);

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
    const top = Math.floor((y * height) / target.height);
    const rows = Math.floor(((y + 1) * height) / target.height) - top;
    for (let x = 0; x < target.width; x++) {
      const left = columns[x]!;
      const count = columns[x + 1]! - left;
      let from = top * width + left;
      // Where a picture shrinks by little, most pixels cover one.
      if (rows * count === 1) {
        made[at++] = texels[from]! | 0xff000000;
        continue;
      }
      let [first, second, third] = [0, 0, 0];
      for (let row = 0; row < rows; row++, from += width) {
        for (let column = 0; column < count; column++) {
          const texel = texels[from + column]!;
          first += texel & 0xff;
          second += (texel >> 8) & 0xff;
          third += (texel >> 16) & 0xff;
        }
      }
      const area = rows * count;
      const mean = (sum: number) => ((sum + (area >> 1)) / area) | 0;
      made[at++] = 0xff000000 | (mean(third) << 16) | (mean(second) << 8) | mean(first);
    }
  }
}
