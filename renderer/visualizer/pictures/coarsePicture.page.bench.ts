import { test } from 'vitest';
import { analyseSoundUntil } from '../../../tests/sounds/analyseSound';
import { tone } from '../../../tests/sounds/generatedSounds';
import { readRecordedModel } from '../../../tests/sounds/recordedModel';
import { openPictureStudio, type PictureOrder, type PictureStudio } from './pictureStudio';
import { compareStructure } from './structuralSimilarity';

const WIDTH = 1280;
const HEIGHT = 800;

/** Whose rays, shares of the full size, and steps: what a slow machine may draw in time, and what it draws at rest. */
const SETTINGS = [
  { raysFor: 'pixels', sizeScale: 0.375, steps: 32 },
  { raysFor: 'pixels', sizeScale: 0.5, steps: 48 },
  { raysFor: 'blocks', sizeScale: 0.375, steps: 48 },
  { raysFor: 'blocks', sizeScale: 0.6, steps: 48 },
  { raysFor: 'blocks', sizeScale: 0.8, steps: 48 },
  { raysFor: 'blocks', sizeScale: 1, steps: 48 },
  { raysFor: 'pixels', sizeScale: 1, steps: 70 },
] as const;
type Setting = Pick<PictureOrder, 'raysFor'> & { readonly sizeScale: number; readonly steps: number };
/** More steps than these change nothing any more. */
const CONVERGED_STEPS = 400;

const SOUNDS = {
  chord: readRecordedModel('chord'),
  voice: readRecordedModel('voice'),
  'pure tone': analyseSoundUntil(tone(440), 0.5),
};

/** Stretches a picture over the screen, as the page does. */
function stretch(pixels: Uint8Array, width: number, height: number): Uint8ClampedArray {
  const small = new OffscreenCanvas(width, height);
  small.getContext('2d')!.putImageData(new ImageData(Uint8ClampedArray.from(pixels), width, height), 0, 0);
  const screen = new OffscreenCanvas(WIDTH, HEIGHT).getContext('2d')!;
  screen.drawImage(small, 0, 0, WIDTH, HEIGHT);
  return screen.getImageData(0, 0, WIDTH, HEIGHT).data;
}

test('how near pictures with less work come to the converged one', async () => {
  const studios = new Map<number, PictureStudio>();
  async function draw(sound: keyof typeof SOUNDS, { sizeScale, ...choices }: Setting) {
    const [width, height] = [Math.floor(WIDTH * sizeScale), Math.floor(HEIGHT * sizeScale)];
    const studio =
      studios.get(sizeScale) ?? (await openPictureStudio({ width, height, pixelRatio: sizeScale }));
    studios.set(sizeScale, studio);
    return stretch(
      await studio.draw({ model: SOUNDS[sound], ...choices, smaaEnabled: false }),
      width,
      height,
    );
  }

  const names = Object.keys(SOUNDS) as (keyof typeof SOUNDS)[];
  const likeness = new Map<Setting, number[]>();
  for (const sound of names) {
    const converged = await draw(sound, { sizeScale: 1, steps: CONVERGED_STEPS });
    for (const setting of SETTINGS) {
      const figure = compareStructure(await draw(sound, setting), converged, WIDTH);
      likeness.set(setting, [...(likeness.get(setting) ?? []), figure]);
    }
  }
  const lines = [...likeness].map(([{ raysFor, sizeScale, steps }, figures]) => {
    const name = `${raysFor}, ${sizeScale} × size, ${steps} steps`;
    return [name.padEnd(32), ...figures.map((figure) => figure.toFixed(3).padStart(11))].join('');
  });
  console.log(
    [
      `Likeness to the converged picture (SSIM; 1 = equal), ${WIDTH} × ${HEIGHT}`,
      `${''.padEnd(32)}${names.map((name) => name.padStart(11)).join('')}`,
      ...lines,
    ].join('\n'),
  );
  for (const studio of studios.values()) await studio.close();
});
