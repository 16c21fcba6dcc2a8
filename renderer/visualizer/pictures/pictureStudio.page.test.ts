import { expect, test } from 'vitest';
import { readRecordedModel } from '../../../tests/sounds/recordedModel';
import { PROBE_BACKENDS } from '../gpu/shaderProbe';
import type { RaysFor } from '../volume/raymarchVolumeMesh';
import { openPictureStudio } from './pictureStudio';
import { compareStructure } from './structuralSimilarity';

const SIZE = 96;

// Made on the software adapter; after a wanted change: `node tools/drawPictures.mjs --only webgpu,opaque,still --size 96x96`.
const REFERENCES = [
  {
    sound: 'chord',
    volumeShape: 'sphere',
    address: new URL('./references/chord-sphere.png', import.meta.url),
  },
  { sound: 'beat', volumeShape: 'cube', address: new URL('./references/beat-cube.png', import.meta.url) },
] as const;

async function readPicture(address: URL): Promise<Uint8ClampedArray> {
  const image = await createImageBitmap(await (await fetch(address)).blob());
  const context = new OffscreenCanvas(SIZE, SIZE).getContext('2d')!;
  context.drawImage(image, 0, 0);
  return context.getImageData(0, 0, SIZE, SIZE).data;
}

/** Mean light of each 8 × 8 pixels: what stays whether edges are smoothed or not. */
function blur(pixels: ArrayLike<number>): number[] {
  const blocks = new Array<number>((SIZE / 8) ** 2).fill(0);
  for (let index = 0; index < SIZE * SIZE; index++) {
    const block = Math.floor((index % SIZE) / 8) + (SIZE / 8) * Math.floor(index / SIZE / 8);
    blocks[block]! += (pixels[4 * index]! + pixels[4 * index + 1]! + pixels[4 * index + 2]!) / 192;
  }
  return blocks;
}

test.for(PROBE_BACKENDS)('recorded sounds look as they did ($backend)', async ({ useWebGL }) => {
  const studio = await openPictureStudio({ width: SIZE, height: SIZE, useWebGL });
  for (const { sound, volumeShape, address } of REFERENCES) {
    const drawn = blur(await studio.draw({ model: readRecordedModel(sound), volumeShape }));
    const expected = blur(await readPicture(address));
    const worst = Math.max(...drawn.map((light, block) => Math.abs(light - expected[block]!)));
    expect(Math.max(...expected), sound).toBeGreaterThan(20);
    expect(worst, sound).toBeLessThan(10);
  }
  const silence = await studio.draw({ model: readRecordedModel('silence'), outputMode: 'transparent' });
  expect(silence.every((value) => value === 0)).toBe(true);
  await studio.close();
});

test.for(PROBE_BACKENDS)('few samples show nearly what many would ($backend)', async ({ useWebGL }) => {
  // Blocks at two edges are cut, and only some views are drawn in half and mirrored.
  const [width, height] = [191, 127];
  const studio = await openPictureStudio({ width, height, useWebGL });
  const [chord, voice] = [readRecordedModel('chord'), readRecordedModel('voice')];
  for (const [volumeShape, eye] of [
    ['sphere', [4.5, 4.5, 4.5]],
    ['cube', [5, 2, 5.5]],
  ] as const) {
    // While the sound changes, the sheets are on their way.
    for (const [heardBefore, leastForPixels, leastForBlocks] of [
      [undefined, 0.97, 0.9],
      [voice, 0.9, 0.7],
    ] as const) {
      const draw = (raysFor: RaysFor, steps: number) =>
        studio.draw({ model: chord, heardBefore, volumeShape, eye, raysFor, steps, smaaEnabled: false });
      const converged = await draw('pixels', 400);
      const compare = async (raysFor: RaysFor, steps: number) =>
        compareStructure(await draw(raysFor, steps), converged, width);
      const name = `${volumeShape}${heardBefore ? ', on the way' : ''}`;
      expect(await compare('pixels', 45), name).toBeGreaterThan(leastForPixels);
      expect(await compare('blocks', 68), `${name}, one ray for each four pixels`).toBeGreaterThan(
        leastForBlocks,
      );
    }
  }
  await studio.close();
});
