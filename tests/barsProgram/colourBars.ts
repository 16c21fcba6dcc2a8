export const BARS = { width: 1280, height: 720 };

/** Blue, green, red. */
const COLOURS = [
  [190, 195, 200],
  [10, 240, 235],
  [230, 225, 20],
  [30, 220, 25],
  [215, 15, 210],
  [5, 35, 205],
  [200, 40, 12],
  [0, 0, 0],
] as const;
const MARK = 40;

function drawBars() {
  const { width, height } = BARS;
  const pixels = new Uint8Array(width * height * 4).fill(255);
  for (let at = 0; at < width * height; at++) {
    const x = at % width;
    const y = Math.floor(at / width);
    const bar = COLOURS[Math.floor((x * COLOURS.length) / width)]!;
    pixels.set(y < 600 ? bar : [x >> 3, (y - 600) * 2, 255 - (x >> 3)], at * 4);
  }
  return pixels;
}
const bars = drawBars();

/** The white square that moves with every frame. */
export const locateMark = (number: number) => ({ left: (number * MARK) % BARS.width, top: 500, size: MARK });

/**
 * The frame of that number: bars, below them a ramp that shows what is upside down or mixed up, and a mark; null for
 * the frame without it. Rows of BGRA from the top.
 */
export function drawColourBars(number: number | null): Uint8Array<ArrayBuffer> {
  const { width } = BARS;
  const pixels = bars.slice();
  if (number === null) return pixels;
  const { left, top, size } = locateMark(number);
  for (let y = top; y < top + size; y++)
    pixels.fill(255, (y * width + left) * 4, (y * width + left + size) * 4);
  return pixels;
}

/** Where the mark is in a received picture of 4 bytes a pixel, and how many pixels are not those of that frame. */
export function compareColourBars(pixels: Uint8Array): { readonly number: number; readonly wrong: number } {
  const { width } = BARS;
  const isMarked = (number: number) => {
    const at = (520 * width + number * MARK + MARK / 2) * 4;
    return pixels[at] === 255 && pixels[at + 1] === 255 && pixels[at + 2] === 255;
  };
  const number = Array.from({ length: width / MARK }, (_, index) => index).find(isMarked) ?? -1;
  const expected = drawColourBars(Math.max(number, 0));
  let wrong = 0;
  for (let at = 0; at < expected.length; at += 4)
    if ([0, 1, 2].some((channel) => pixels[at + channel] !== expected[at + channel])) wrong += 1;
  return { number, wrong };
}
