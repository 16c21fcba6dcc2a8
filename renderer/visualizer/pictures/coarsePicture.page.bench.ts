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
  { raysFor: 'blocks', sizeScale: 0.6, steps: 68 },
  { raysFor: 'blocks', sizeScale: 0.8, steps: 46 },
  { raysFor: 'blocks', sizeScale: 1, steps: 46 },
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

/** The camera on its way around the volume, in degrees from the default view; it turns by so much between two frames. */
const TURNED = 25;
const TURN_OF_A_FRAME = 0.6;

function placeEye(degrees: number): readonly [number, number, number] {
  const angle = ((45 + degrees) / 180) * Math.PI;
  return [4.5 * Math.SQRT2 * Math.sin(angle), 4.5, 4.5 * Math.SQRT2 * Math.cos(angle)];
}

/** How much of the change from one picture to the next isn't that of the converged ones: it flickers, or crawls. */
function measureUnrest(
  [before, after]: readonly Uint8ClampedArray[],
  [trulyBefore, trulyAfter]: readonly Uint8ClampedArray[],
): number {
  let [wrong, change] = [0, 0];
  for (let at = 0; at < before!.length; at++) {
    const trueChange = trulyAfter![at]! - trulyBefore![at]!;
    wrong += Math.abs(after![at]! - before![at]! - trueChange);
    change += Math.abs(trueChange);
  }
  return wrong / change;
}

test('how near pictures with less work come to the converged one', async () => {
  const studios = new Map<number, PictureStudio>();
  const draw = async (sound: keyof typeof SOUNDS, setting: Setting, degrees = 0) => {
    const { sizeScale, ...choices } = setting;
    const [width, height] = [Math.floor(WIDTH * sizeScale), Math.floor(HEIGHT * sizeScale)];
    const studio =
      studios.get(sizeScale) ?? (await openPictureStudio({ width, height, pixelRatio: sizeScale }));
    studios.set(sizeScale, studio);
    const order = { model: SOUNDS[sound], ...choices, eye: placeEye(degrees), smaaEnabled: false };
    return stretch(await studio.draw(order), width, height);
  };
  const drawTurning = async (sound: keyof typeof SOUNDS, setting: Setting) => [
    await draw(sound, setting, TURNED),
    await draw(sound, setting, TURNED + TURN_OF_A_FRAME),
  ];

  const names = Object.keys(SOUNDS) as (keyof typeof SOUNDS)[];
  const figures = new Map<Setting, string[]>(SETTINGS.map((setting) => [setting, []]));
  for (const sound of names) {
    const best = { raysFor: 'pixels', sizeScale: 1, steps: CONVERGED_STEPS } as const;
    const [converged, convergedTurning] = [await draw(sound, best), await drawTurning(sound, best)];
    for (const [setting, columns] of figures) {
      const likeness = compareStructure(await draw(sound, setting), converged, WIDTH);
      const unrest = measureUnrest(await drawTurning(sound, setting), convergedTurning);
      columns.push(`${likeness.toFixed(3)} ${unrest.toFixed(2)}`.padStart(13));
    }
  }
  const lines = [...figures].map(([{ raysFor, sizeScale, steps }, columns]) =>
    [`${raysFor}, ${sizeScale} × size, ${steps} steps`.padEnd(32), ...columns].join(''),
  );
  console.log(
    [
      `Likeness to the converged picture (SSIM; 1 = equal), ${WIDTH} × ${HEIGHT}, and which share of`,
      'the change from frame to frame is wrong while the camera turns',
      `${''.padEnd(32)}${names.map((name) => name.padStart(13)).join('')}`,
      ...lines,
    ].join('\n'),
  );
  for (const studio of studios.values()) await studio.close();
});
