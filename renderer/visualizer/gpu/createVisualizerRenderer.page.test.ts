import { Mesh, MeshBasicNodeMaterial, PerspectiveCamera, PlaneGeometry, Scene } from 'three/webgpu';
import { afterEach, expect, test, vi } from 'vitest';
import { createVisualizerRenderer, whenFrameShown } from './createVisualizerRenderer';
import { clearRendererGlobals, type RendererInfo } from './rendererInfo';

const readInfo = () => (window as unknown as { __tesselRendererInfo?: RendererInfo }).__tesselRendererInfo;

afterEach(() => {
  clearRendererGlobals();
  document.body.replaceChildren();
  vi.restoreAllMocks();
});

function openCanvas(width: number, height: number) {
  const parent = document.createElement('div');
  parent.style.cssText = `width: ${width}px; height: ${height}px`;
  const canvas = document.createElement('canvas');
  parent.append(canvas);
  document.body.append(parent);
  return canvas;
}

/** The upper half red, the lower half empty. */
function createScene() {
  const material = new MeshBasicNodeMaterial({ color: 0xff0000, toneMapped: false });
  const plane = new Mesh(new PlaneGeometry(4, 2).translate(0, 1, -1), material);
  return { scene: new Scene().add(plane), camera: new PerspectiveCamera(90, 2, 0.1, 10) };
}

function readPixels(canvas: HTMLCanvasElement) {
  const copy = new OffscreenCanvas(canvas.width, canvas.height).getContext('2d')!;
  copy.drawImage(canvas, 0, 0);
  const read = (x: number, y: number) => [...copy.getImageData(x, y, 1, 1).data];
  return { top: read(canvas.width / 2, 2), bottom: read(canvas.width / 2, canvas.height - 3) };
}

test.for([
  { backend: 'webgpu', forceWebGL: false },
  { backend: 'webgl', forceWebGL: true },
])('what is drawn reaches the canvas, the right way up ($backend)', async ({ backend, forceWebGL }) => {
  const canvas = openCanvas(40, 20);
  const renderer = await createVisualizerRenderer({ canvas }, forceWebGL, {
    alpha: false,
    initialPixelRatio: 2,
  });
  expect(readInfo()).toMatchObject({ backendType: backend, isFallback: forceWebGL, error: null });
  expect(renderer.domElement).toBe(canvas);

  const { scene, camera } = createScene();
  renderer.render(scene, camera);
  await whenFrameShown(renderer);
  const { top, bottom } = readPixels(canvas);
  expect(top[0]).toBeGreaterThan(200);
  expect(top[1]).toBeLessThan(60);
  expect(bottom).toEqual([0, 0, 0, 255]);
  expect([canvas.width, canvas.height]).toEqual([80, 40]);

  // A new size waits for the next picture, so the window never shows an empty canvas.
  renderer.setSize(20, 20);
  expect(await createImageBitmap(canvas)).toMatchObject({ width: 80, height: 40 });
  renderer.render(scene, camera);
  await whenFrameShown(renderer);
  expect(await createImageBitmap(canvas)).toMatchObject({ width: 40, height: 40 });
  await renderer.dispose();
});

test('a renderer that is taken away while its shaders compile waits for them no longer', async () => {
  const canvas = openCanvas(8, 8);
  const context = canvas.getContext('webgl2')!;
  const getExtension = context.getExtension.bind(context) as (name: string) => unknown;
  const getProgramParameter = context.getProgramParameter.bind(context);
  const COMPLETION_STATUS_KHR = 0x91b1;
  const asked = vi.fn(() => context.isContextLost());
  // A driver that compiles beside the page, and takes long.
  Object.assign(context, {
    getExtension: (name: string) =>
      name === 'KHR_parallel_shader_compile' ? { COMPLETION_STATUS_KHR } : getExtension(name),
    getProgramParameter: (program: WebGLProgram, name: number) =>
      name === COMPLETION_STATUS_KHR ? asked() : getProgramParameter(program, name),
  });
  const renderer = await createVisualizerRenderer({ canvas }, true);
  const { scene, camera } = createScene();
  const compilation = renderer.compileAsync(scene, camera);
  await vi.waitUntil(() => asked.mock.calls.length > 0);
  await renderer.dispose();
  await compilation;
});

test('what the GPU reports is recorded, and a lost device is told once', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {}); // The library's own report.
  const losses: string[] = [];
  const renderer = await createVisualizerRenderer({ canvas: openCanvas(8, 8) }, false, {
    onRuntimeFailure: (error, { kind }) => losses.push(`${kind}: ${error.message}`),
  });
  const hooks = renderer as unknown as Record<'onError' | 'onDeviceLost', (event: unknown) => void>;
  for (let count = 1; count <= 9; count++)
    hooks.onError({ api: 'WebGPU', error: new TypeError(`no ${count}`) });
  const errors = readInfo()!.gpuErrors;
  expect(errors).toHaveLength(8);
  expect(errors[0]).toEqual({
    kind: 'uncaptured-error',
    api: 'WebGPU',
    type: 'TypeError',
    message: 'no 2',
    reason: null,
  });

  const { device } = renderer.backend as unknown as { device: GPUDevice };
  await expect(device.popErrorScope()).resolves.toBeNull();
  expect(readInfo()!.gpuErrors.at(-1)!.kind).toBe('error-scope-rejected');
  expect(losses).toEqual([]);

  hooks.onDeviceLost({ api: 'WebGPU', message: 'unplugged' });
  hooks.onDeviceLost({ api: 'WebGPU', message: 'unplugged again' });
  expect(losses).toEqual(['device-lost: WebGPU renderer runtime lost: unplugged']);

  const recorded = readInfo();
  await renderer.dispose();
  hooks.onError({ message: 'too late' });
  expect(readInfo()).toBe(recorded);
});

test('a renderer that cannot start says why', async () => {
  const canvas = openCanvas(8, 8);
  canvas.getContext('2d');
  await expect(createVisualizerRenderer({ canvas }, true)).rejects.toMatchObject({
    name: 'WebGPURendererInitError',
    message: 'WebGPU renderer initialization failed',
    cause: expect.any(Error),
  });
  expect(readInfo()).toMatchObject({ backendType: null, isFallback: true, error: expect.any(String) });
});
