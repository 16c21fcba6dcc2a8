import type { StageBridge } from '../bridge';

declare const stageBridge: StageBridge;

// Paints its own number in the colour of each frame, over exactly the window's pixels.
const canvas = document.querySelector('canvas')!;
const context = canvas.getContext('2d')!;
let frame = 0;

function draw() {
  if (canvas.width !== innerWidth || canvas.height !== innerHeight) {
    canvas.width = innerWidth;
    canvas.height = innerHeight;
  }
  frame += 1;
  context.fillStyle = `rgb(${frame % 256} ${Math.floor(frame / 256) % 256} 77)`;
  context.fillRect(0, 0, canvas.width, canvas.height);
  stageBridge.rendered(frame);
  if (!stageBridge.isStill()) requestAnimationFrame(draw);
}
draw();
