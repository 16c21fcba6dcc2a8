import { expect, test } from 'vitest';
import type { MonitorDelivery } from '#shared';
import type { TexturePicture } from '#shell/page';
import { createProgramMonitorCanvasRenderer } from './canvasRenderer';
import { createProgramMonitorGpuRenderer } from './gpuRenderer';

const [width, height] = [64, 36];
const lease = { width, height } as MonitorDelivery;

/** Every pixel has a colour of its own. */
const pixels = new Uint8ClampedArray(width * height * 4).map((_, at) => {
  const pixel = at >> 2;
  return [(pixel % width) * 4, Math.floor(pixel / width) * 7, pixel % 251, 255][at % 4]!;
});
const addCanvas = () => document.body.appendChild(document.createElement('canvas'));

function readCanvas(canvas: HTMLCanvasElement) {
  const copy = new OffscreenCanvas(width, height).getContext('2d')!;
  copy.drawImage(canvas, 0, 0);
  return copy.getImageData(0, 0, width, height).data;
}
const takeVideoFrame = (): TexturePicture => {
  const colorSpace = {
    primaries: 'bt709',
    transfer: 'iec61966-2-1',
    matrix: 'rgb',
    fullRange: true,
  } as const;
  const frame = { codedWidth: width, codedHeight: height, timestamp: 0, colorSpace };
  const image = new VideoFrame(pixels, { format: 'RGBX', ...frame });
  return { image, close: () => image.close() };
};

test('pixels reach a 2d canvas unchanged, and are gone with their renderer', async () => {
  const canvas = addCanvas();
  const renderer = createProgramMonitorCanvasRenderer(canvas);
  await renderer.draw({ image: new ImageData(pixels.slice(), width, height), close() {} }, lease);
  expect(readCanvas(canvas)).toEqual(pixels);
  renderer.dispose();
  expect([...readCanvas(canvas).subarray(0, 4)]).toEqual([0, 0, 0, 255]);
});

test('video frames reach a WebGPU canvas texel for texel', async () => {
  const canvas = addCanvas();
  const renderer = await createProgramMonitorGpuRenderer(canvas, () => {});
  const picture = takeVideoFrame();
  const drawn = renderer.draw(picture, lease);
  // In the turn of the drawing: later, the canvas no longer gives its picture away.
  expect(readCanvas(canvas)).toEqual(pixels);
  await drawn;
  picture.close();

  const next = await createProgramMonitorGpuRenderer(canvas, () => {});
  await expect(renderer.draw(takeVideoFrame(), lease)).rejects.toThrow('no longer owns the canvas');
  const overtaken = createProgramMonitorGpuRenderer(canvas, () => {});
  const last = createProgramMonitorGpuRenderer(canvas, () => {});
  await expect(overtaken).rejects.toThrow('superseded');
  next.dispose();
  (await last).dispose();
});
