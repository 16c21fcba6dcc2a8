import { test } from 'vitest';
import { analyseSoundUntil } from '../../../tests/sounds/analyseSound';
import { tone } from '../../../tests/sounds/generatedSounds';
import { readRecordedModel } from '../../../tests/sounds/recordedModel';
import { openPictureStudio, type PictureStudio } from './pictureStudio';
import { compareStructure } from './structuralSimilarity';

const WIDTH = 1280;
const HEIGHT = 800;

/** Shares of the full size, and steps: what a machine without a GPU may draw in time, and what it draws at rest. */
const SETTINGS = [
  { sizeScale: 0.375, steps: 32 },
  { sizeScale: 0.45, steps: 40 },
  { sizeScale: 0.5, steps: 32 },
  { sizeScale: 0.5, steps: 48 },
  { sizeScale: 1, steps: 70 },
] as const;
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
  async function draw(sound: keyof typeof SOUNDS, sizeScale: number, steps: number) {
    const [width, height] = [Math.floor(WIDTH * sizeScale), Math.floor(HEIGHT * sizeScale)];
    const studio =
      studios.get(sizeScale) ?? (await openPictureStudio({ width, height, pixelRatio: sizeScale }));
    studios.set(sizeScale, studio);
    return stretch(await studio.draw({ model: SOUNDS[sound], steps, smaaEnabled: false }), width, height);
  }

  const names = Object.keys(SOUNDS) as (keyof typeof SOUNDS)[];
  const likeness = new Map<string, number>();
  for (const sound of names) {
    const converged = await draw(sound, 1, CONVERGED_STEPS);
    for (const { sizeScale, steps } of SETTINGS)
      likeness.set(
        `${sound} ${sizeScale} ${steps}`,
        compareStructure(await draw(sound, sizeScale, steps), converged, WIDTH),
      );
  }
  const lines = SETTINGS.map(({ sizeScale, steps }) => {
    const figures = names.map((sound) => likeness.get(`${sound} ${sizeScale} ${steps}`)!.toFixed(3));
    return [`${sizeScale} × size, ${steps} steps`.padEnd(24), ...figures.map((f) => f.padStart(11))].join('');
  });
  console.log(
    [
      `Likeness to the converged picture (SSIM; 1 = equal), ${WIDTH} × ${HEIGHT}`,
      `${''.padEnd(24)}${names.map((name) => name.padStart(11)).join('')}`,
      ...lines,
    ].join('\n'),
  );
  for (const studio of studios.values()) await studio.close();
});
