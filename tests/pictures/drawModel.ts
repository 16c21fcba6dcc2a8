/*
 * Draws recorded sounds in a studio that stays open between calls, one for WebGL and one without.
 * The studio's raw pixels then pass through a canvas to become a PNG in Base64.
 */
import {
  openPictureStudio,
  type PictureOrder,
  type PictureStudio,
} from '../../renderer/visualizer/pictures/pictureStudio';
import { readRecordedModel } from '../sounds/recordedModel';

type Wish = Omit<PictureOrder, 'model'> & {
  readonly sound: Parameters<typeof readRecordedModel>[0];
  readonly useWebGL: boolean;
  readonly width: number;
  readonly height: number;
};

/**
 * Holds promises rather than studios, so that calls which overlap while one is opening share it.
 */
const studios = new Map<boolean, Promise<PictureStudio>>();

async function encodePng(pixels: Uint8Array, width: number, height: number): Promise<string> {
  const canvas = new OffscreenCanvas(width, height);
  const straight = Uint8ClampedArray.from(pixels);
  // Colours arrive multiplied by their alpha, but ImageData expects them undivided by it: 50 at
  // alpha 51 becomes 50 / 0.2 = 250. Where alpha is 0 nothing is divided.
  for (let pixel = 0; pixel < straight.length; pixel += 4) {
    const alpha = pixels[pixel + 3]! / 255;
    if (alpha > 0) for (let channel = 0; channel < 3; channel++) straight[pixel + channel]! /= alpha;
  }
  canvas.getContext('2d')!.putImageData(new ImageData(straight, width, height), 0, 0);
  const file = new FileReader();
  const read = new Promise((resolve) => file.addEventListener('load', resolve));
  file.readAsDataURL(await canvas.convertToBlob());
  await read;
  // Cuts off the head of the data URL, up to its comma.
  return String(file.result).replace(/^.*,/, '');
}

/** Draws a recorded sound and hands back a PNG file in Base64. */
export async function drawModel({ sound, useWebGL, width, height, ...choices }: Wish): Promise<string> {
  const studio = studios.get(useWebGL) ?? openPictureStudio({ width, height, useWebGL });
  studios.set(useWebGL, studio);
  const pixels = await (await studio).draw({ model: readRecordedModel(sound), ...choices });
  return encodePng(pixels, width, height);
}
