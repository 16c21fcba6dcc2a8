import type { StageBridge } from '../bridge';

declare const stageBridge: StageBridge;

// Paints its own number in the colour of each frame, over exactly the window's pixels; the lower half has more blue.
const canvas = document.querySelector('canvas')!;
const gl = canvas.getContext('webgl2', { alpha: false, antialias: false })!;
let frame = 0;

function draw() {
  if (canvas.width !== innerWidth || canvas.height !== innerHeight) {
    canvas.width = innerWidth;
    canvas.height = innerHeight;
  }
  frame += 1;
  for (const [top, blue] of [
    [canvas.height, 77],
    [canvas.height >> 1, 99],
  ] as const) {
    gl.enable(gl.SCISSOR_TEST);
    gl.scissor(0, 0, canvas.width, top);
    gl.clearColor((frame % 256) / 255, (Math.floor(frame / 256) % 256) / 255, blue / 255, 1);
    gl.clear(gl.COLOR_BUFFER_BIT);
  }
  stageBridge.rendered(frame);
  if (!stageBridge.isStill()) requestAnimationFrame(draw);
}
draw();
