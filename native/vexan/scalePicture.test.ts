import { expect, test } from 'vitest';
import { scalePicture } from './scalePicture';

const WIDTH = 24;
const HEIGHT = 12;

test.each([
  [24, 12],
  [16, 12],
  [24, 8],
  [16, 8],
  [12, 6],
  [7, 5],
  [1, 1],
])('each pixel of %i × %i is the mean of those that it covers', (width, height) => {
  const bytes = Uint8Array.from(
    { length: WIDTH * HEIGHT * 4 },
    (_, at) => (at * 7919 + (at >> 3) * 104_729) % 256,
  );
  const made = new Uint8Array(width * height * 4);
  scalePicture({ width: WIDTH, height: HEIGHT, bytes }, { width, height, bytes: made });
  const edge = (at: number, whole: number, count: number) => Math.floor((at * whole) / count);
  const expected = Array.from(made, (_, at) => {
    const [channel, x, y] = [at % 4, (at >> 2) % width, Math.floor(at / 4 / width)];
    if (channel === 3) return 255;
    const covered: number[] = [];
    for (let row = edge(y, HEIGHT, height); row < edge(y + 1, HEIGHT, height); row++)
      for (let column = edge(x, WIDTH, width); column < edge(x + 1, WIDTH, width); column++)
        covered.push(bytes[(row * WIDTH + column) * 4 + channel]!);
    return Math.round(covered.reduce((sum, value) => sum + value) / covered.length);
  });
  expect([...made]).toEqual(expected);
});
