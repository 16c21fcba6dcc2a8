import type { BarsBridge } from '../bridge';
import { BARS, drawColourBars, locateMark } from '../colourBars';

declare const bars: BarsBridge;

// The lightest scene there can be: pixels that are ready, and a mark that moves with every frame.
const canvas = document.querySelector('canvas')!;
canvas.width = innerWidth;
canvas.height = innerHeight;
const context = canvas.getContext('2d', { alpha: false })!;
const background = new ImageData(BARS.width, BARS.height);
const pixels = drawColourBars(null);
for (let at = 0; at < pixels.length; at += 4)
  background.data.set([pixels[at + 2]!, pixels[at + 1]!, pixels[at]!, 255], at);
const bitmap = await createImageBitmap(background);
context.fillStyle = 'white';
context.imageSmoothingEnabled = false;

let number = 0;
(function draw() {
  requestAnimationFrame(draw);
  // Over the whole canvas, or the browser would first copy what the last frame still holds.
  context.drawImage(bitmap, 0, 0, canvas.width, canvas.height);
  const { left, top, size } = locateMark(number++);
  context.fillRect(left, top, size, size);
  bars.frameDrawn();
})();
