import { Color, PerspectiveCamera, Scene, WebGPURenderer } from 'three/webgpu';
import { expect, test } from 'vitest';

test('the page draws on a WebGPU adapter', async () => {
  const renderer = new WebGPURenderer();
  await renderer.init();
  expect(renderer.backend).toHaveProperty('isWebGPUBackend', true);
  renderer.setSize(8, 8);
  const scene = new Scene();
  scene.background = new Color(1, 0, 0);
  renderer.render(scene, new PerspectiveCamera());
  const copy = new OffscreenCanvas(8, 8).getContext('2d')!;
  copy.drawImage(renderer.domElement, 0, 0);
  expect([...copy.getImageData(4, 4, 1, 1).data]).toEqual([255, 0, 0, 255]);
  renderer.dispose();
});
