// Draws the application's icon, the still lines of a vibrating square plate, into build/icon.png:
// `node tools/makeIcon.mjs`, after a change of its look.
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { encodePng } from './pngFile.mjs';
import { ROOT } from './prepare.mjs';

const SIZE = 256;
const SAMPLES = 4;
const MODE = [2, 3];
const PLATE = [14, 16, 22];
const INNER_LINE = [91, 227, 244];
const OUTER_LINE = [185, 165, 255];

/** The plate's displacement; it rests where this is zero. */
function displacement(x, y) {
  const [m, n] = MODE.map((count) => (count * Math.PI) / 1.64);
  return Math.cos(m * x) * Math.cos(n * y) + Math.cos(n * x) * Math.cos(m * y);
}

/** The colour at a point of the plate, which reaches from -1 to 1, or null beside it. */
function colorAt(x, y) {
  if (Math.abs(x / 0.94) ** 5 + Math.abs(y / 0.94) ** 5 > 1) return null;
  const step = 1e-3;
  const here = displacement(x, y);
  const slope = Math.hypot(displacement(x + step, y) - here, displacement(x, y + step) - here) / step;
  const distance = Math.abs(here) / (slope + 0.6);
  const fade = Math.max(0, 1 - 1.6 * Math.max(Math.abs(x), Math.abs(y)) ** 6);
  const light = fade * (Math.exp(-((distance / 0.036) ** 2)) + 0.4 * Math.exp(-distance / 0.075));
  const outward = Math.min(1, Math.hypot(x, y));
  return PLATE.map((base, i) =>
    Math.min(255, base + light * (INNER_LINE[i] + (OUTER_LINE[i] - INNER_LINE[i]) * outward)),
  );
}

function drawPixels() {
  const pixels = new Uint8Array(SIZE * SIZE * 4);
  const position = (pixel, sample) => ((pixel + (sample + 0.5) / SAMPLES) / SIZE) * 2 - 1;
  for (let y = 0; y < SIZE; y += 1) {
    for (let x = 0; x < SIZE; x += 1) {
      const colors = Array.from({ length: SAMPLES ** 2 }, (_, i) =>
        colorAt(position(x, i % SAMPLES), position(y, Math.floor(i / SAMPLES))),
      ).filter((color) => color !== null);
      const mean = [0, 1, 2].map(
        (i) => colors.reduce((sum, color) => sum + color[i], 0) / colors.length || 0,
      );
      pixels.set([...mean, (255 * colors.length) / SAMPLES ** 2], (y * SIZE + x) * 4);
    }
  }
  return pixels;
}

mkdirSync(join(ROOT, 'build'), { recursive: true });
writeFileSync(join(ROOT, 'build/icon.png'), encodePng(SIZE, SIZE, drawPixels()));
