/** Pixels of four bytes each, row after row from the top. */
export interface Picture {
  readonly width: number;
  readonly height: number;
  readonly bytes: Uint8Array;
}

/** Makes a picture smaller: each new pixel is the mean of those that it covers. */
export function scalePicture(source: Picture, target: Picture): void {
  const { width, height, bytes } = source;
  const columns = Uint32Array.from({ length: target.width + 1 }, (_, x) =>
    Math.floor((x * width) / target.width),
  );
  let at = 0;
  for (let y = 0; y < target.height; y++) {
    const top = Math.floor((y * height) / target.height);
    const bottom = Math.floor(((y + 1) * height) / target.height);
    for (let x = 0; x < target.width; x++) {
      const left = columns[x]!;
      const right = columns[x + 1]!;
      let [first, second, third] = [0, 0, 0];
      for (let row = top; row < bottom; row++) {
        const end = (row * width + right) * 4;
        for (let from = (row * width + left) * 4; from < end; from += 4) {
          first += bytes[from]!;
          second += bytes[from + 1]!;
          third += bytes[from + 2]!;
        }
      }
      const share = 1 / ((bottom - top) * (right - left));
      target.bytes[at] = first * share + 0.5;
      target.bytes[at + 1] = second * share + 0.5;
      target.bytes[at + 2] = third * share + 0.5;
      target.bytes[at + 3] = 255;
      at += 4;
    }
  }
}
