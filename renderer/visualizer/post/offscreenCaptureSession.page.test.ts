import { DataUtils, FloatType, OrthographicCamera, PerspectiveCamera, Scene, Vector2 } from 'three/webgpu';
import { expect, test } from 'vitest';
import { createOctantTextures, describeObserverOctant } from '../field/observerOctant';
import { createProbeRenderer } from '../gpu/shaderProbe';
import { createRaymarchUniforms } from '../volume/raymarchUniforms';
import { createRaymarchVolumeMesh } from '../volume/raymarchVolumeMesh';
import { createCaptureCamera } from './captureCamera';
import { createOffscreenCaptureSession } from './offscreenCaptureSession';

const [WIDTH, HEIGHT] = [40, 24];

test('a capture has a size of its own, and brings back what the ray march has found', async () => {
  const renderer = await createProbeRenderer(false);
  renderer.setSize(100, 70);
  const octant = describeObserverOctant(([x, y, z]) => {
    const distance = Math.hypot(x, y, z);
    return {
      signedDistanceWorld: 3 * (distance - 0.8),
      surfaceNormal: [x / distance, y / distance, z / distance],
      surfaceSupport: 1,
      chromaticity: [1, 1, 1],
      fineDetailAuthority: 0,
    };
  });
  const fieldCache = createOctantTextures(octant, FloatType);
  const scene = new Scene().add(
    createRaymarchVolumeMesh({ radius: 3, fieldCache, uniforms: createRaymarchUniforms() }),
  );
  const camera = new PerspectiveCamera(65, 100 / 70, 0.1, 100);
  camera.position.set(0, 0, 9);
  const open = (checkpointAovMode: string) =>
    createOffscreenCaptureSession(renderer, scene, camera, WIDTH, HEIGHT, {
      checkpointAovMode,
      renderProfile: { traaEnabled: true },
    })!;

  for (const [mode, names] of [
    ['off', null],
    ['base', ['baseRadiance', 'coverage', 'transmittance']],
    ['current', ['accentRadiance', 'baseRadiance', 'coverage', 'transmittance']],
  ] as const) {
    const session = open(mode);
    session.renderFrame();
    const pixels = await session.readPixelsAsync();
    const centre = 4 * (WIDTH * (HEIGHT / 2) + WIDTH / 2);
    expect(pixels).toHaveLength(4 * WIDTH * HEIGHT);
    expect(pixels[centre]).toBeGreaterThan(0);
    const aovs = await session.readCheckpointAovsAsync();
    if (!(aovs && names)) {
      expect([aovs, names]).toEqual([null, null]);
      continue;
    }
    const { width, height, ...planes } = aovs;
    expect([width, height, ...Object.keys(planes).sort()]).toEqual([WIDTH, HEIGHT, ...names]);
    const transmittance = [centre, 0].map((at) => DataUtils.fromHalfFloat(planes.transmittance.pixels[at]!));
    expect(transmittance[0]).toBeLessThan(0.999);
    expect(transmittance[1]).toBe(1);
    expect([centre, 0].map((at) => planes.coverage.pixels[at])).toEqual(
      transmittance.map((value) => 1 - value),
    );

    session.pipeline.render({ width: 8, height: 8 });
    await expect(session.readCheckpointAovsAsync()).rejects.toThrow(
      'Checkpoint AOV render target is 8x8, expected 40x24; refusing a cropped or out-of-range readback.',
    );
    session.dispose();
  }
  expect(renderer.getDrawingBufferSize(new Vector2()).toArray()).toEqual([100, 70]);
  renderer.dispose();
});

test('a capture sees as much from top to bottom as the camera that it copies', () => {
  const { left, right, top, bottom } = createCaptureCamera(
    new OrthographicCamera(-2, 2, 1, -1),
    1,
  ) as OrthographicCamera;
  expect([left, right, top, bottom]).toEqual([-1, 1, 1, -1]);
});
