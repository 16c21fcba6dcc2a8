import type { StageBridge } from '../bridge';

declare const stageBridge: StageBridge;

// Paints its own number in the colour of each frame, over exactly the window's pixels.
const canvas = document.querySelector('canvas')!;
const gl = canvas.getContext('webgl2', { alpha: false })!;
let frame = 0;

function draw() {
  if (canvas.width !== innerWidth || canvas.height !== innerHeight) {
    canvas.width = innerWidth;
    canvas.height = innerHeight;
  }
  frame += 1;
  gl.clearColor((frame % 256) / 255, (Math.floor(frame / 256) % 256) / 255, 77 / 255, 1);
  gl.clear(gl.COLOR_BUFFER_BIT);
  stageBridge.rendered(frame);
  if (!stageBridge.isStill()) requestAnimationFrame(draw);
}
draw();
