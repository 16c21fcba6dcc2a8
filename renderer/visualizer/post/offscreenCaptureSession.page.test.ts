import {
  ACESFilmicToneMapping,
  FloatType,
  OrthographicCamera,
  PerspectiveCamera,
  Scene,
  Vector2,
} from 'three/webgpu';
import { expect, test } from 'vitest';
import { createOctantTextures, describeObserverOctant } from '../field/observerOctant';
import { createProbeRenderer } from '../gpu/shaderProbe';
import { createRaymarchUniforms } from '../volume/raymarchUniforms';
import { createRaymarchVolumeMesh } from '../volume/raymarchVolumeMesh';
import { createCaptureCamera, createOffscreenCaptureSession } from './offscreenCaptureSession';

const [WIDTH, HEIGHT] = [40, 24];

test('a capture has a size of its own, and brings back what the raymarch worked out', async () => {
  const renderer = await createProbeRenderer(false);
  renderer.toneMapping = ACESFilmicToneMapping;
  renderer.setSize(100, 70);
  const fieldCache = createOctantTextures(
    describeObserverOctant(([x, y, z]) => {
      const distance = Math.hypot(x, y, z);
      return {
        signedDistanceWorld: 3 * (distance - 0.8),
        surfaceNormal: [x / distance, y / distance, z / distance],
        surfaceSupport: 1,
        chromaticity: [1, 1, 1],
        fineDetailAuthority: 0,
      };
    }),
    FloatType,
  );
  const volume = createRaymarchVolumeMesh({
    radius: 3,
    fieldCache,
    uniforms: createRaymarchUniforms(),
  });
  const scene = new Scene().add(volume);
  const camera = new PerspectiveCamera(65, 100 / 70, 0.1, 100);
  camera.position.set(0, 0, 6);
  const open = (checkpointAovMode: string) =>
    createOffscreenCaptureSession(renderer, scene, camera, WIDTH, HEIGHT, {
      checkpointAovMode,
      renderProfile: { traaEnabled: true },
    })!;

  const session = open('current');
  expect(session.postNodes.traaNode).toBeNull();
  session.renderFrame();
  const pixels = await session.readPixelsAsync();
  expect(pixels).toHaveLength(4 * WIDTH * HEIGHT);
  const aovs = (await session.readCheckpointAovsAsync())!;
  expect(Object.keys(aovs).sort()).toEqual(
    ['accentRadiance', 'baseRadiance', 'coverage', 'height', 'transmittance', 'width'].sort(),
  );
  const centre = 4 * (WIDTH * (HEIGHT / 2) + WIDTH / 2);
  expect(pixels[centre]).toBeGreaterThan(0);
  expect(aovs.coverage.pixels[centre]).toBeGreaterThan(0.001);
  expect(aovs.baseRadiance.pixels[centre]).toBeGreaterThan(0);
  expect(aovs.accentRadiance!.pixels[centre]).toBeGreaterThan(0);
  expect(aovs.coverage.pixels[0]).toBe(0);
  expect(renderer.getDrawingBufferSize(new Vector2()).toArray()).toEqual([100, 70]);
  expect(renderer.getOutputRenderTarget()).toBeNull();

  session.postNodes.scenePass.renderTarget.setSize(8, 8);
  await expect(session.readCheckpointAovsAsync()).rejects.toThrow(
    'Checkpoint AOV render target is 8x8, expected 40x24; refusing a cropped or out-of-range readback.',
  );
  session.dispose();

  const plain = open('off');
  plain.renderFrame();
  expect(await plain.readCheckpointAovsAsync()).toBeNull();
  plain.dispose();
  await renderer.dispose();
});

test('a capture camera keeps the height of the live one', () => {
  const capture = createCaptureCamera(new OrthographicCamera(-2, 2, 1, -1), 1) as OrthographicCamera;
  expect([capture.left, capture.right, capture.top, capture.bottom]).toEqual([-1, 1, 1, -1]);
  expect((createCaptureCamera(null, 2) as PerspectiveCamera).fov).toBe(65);
});
