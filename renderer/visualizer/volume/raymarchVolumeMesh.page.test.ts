/*
 * Draws the volume mesh into a small float target on each probe backend and compares its pixels
 * with marchRay, which works out the same light on the CPU. Both sides get the same octant,
 * radius, shape and step count, so a difference comes from the shader or from how the rays are set
 * up. One renderer, mesh and target serve all the views in turn.
 */
import { FloatType, PerspectiveCamera, RenderTarget, Scene, Vector3 } from 'three/webgpu';
import { expect, test } from 'vitest';
import { createOctantTextures, describeObserverOctant } from '../field/observerOctant';
import { spectralPaletteColor } from '../field/spectralPalette';
import { createProbeRenderer, PROBE_BACKENDS } from '../gpu/shaderProbe';
import { type MarchedRay, marchRay } from './marchedRay';
import { createRaymarchUniforms } from './raymarchUniforms';
import {
  applyRaymarchVolumeShape,
  createRaymarchVolumeMesh,
  setRaymarchVolumeSteps,
} from './raymarchVolumeMesh';

const RADIUS = 3;
/** What the display's first step above black stands for. */
const FAINTEST_LIGHT = 1 / 255 / 12.92;
/**
 * Kept small because a ray is marched on the CPU for each pixel; the ratio of 4 to 3 is that of
 * the canvas.
 */
const WIDTH = 16;
const HEIGHT = 12;
/** Of the canvas, whose pixels say how far thin sheets are smeared when it will be stretched. */
const CANVAS = { width: 640, height: 480 };

// Two nested balls, wide enough apart that every ray near the middle meets four sheets.
const octant = describeObserverOctant(([x, y, z]) => {
  // The two branches meet at 0.6, where both give -0.25, so the distance has no jump. It is zero
  // at 0.35 and 0.85, the two balls.
  const distance = Math.hypot(x, y, z);
  const outer = distance > 0.6;
  return {
    signedDistanceWorld: RADIUS * (outer ? distance - 0.85 : 0.35 - distance),
    surfaceNormal: [x / distance, y / distance, z / distance],
    surfaceSupport: 0.4 + 0.5 * y,
    chromaticity: spectralPaletteColor([Math.cos(3 * z), Math.sin(3 * z)]),
    fineDetailAuthority: 0.5 * x,
  };
});

const VIEWS: readonly {
  name: string;
  cube: boolean;
  eye: readonly [number, number, number];
  pixelRatio?: number;
}[] = [
  { name: 'a ball from outside', cube: false, eye: [4.5, 4.2, 4.9] },
  { name: 'a ball in a picture to be stretched', cube: false, eye: [4.5, 4.2, 4.9], pixelRatio: 0.5 },
  { name: 'a ball from close by', cube: false, eye: [0.5, 1.5, 3.1] },
  { name: 'a cube from outside', cube: true, eye: [6.5, 1.1, 3.9] },
  { name: 'a cube from inside', cube: true, eye: [0.9, 0.4, 1.2] },
];

test.for(PROBE_BACKENDS)('every pixel is the light along its ray ($backend)', async ({ useWebGL }) => {
  const renderer = await createProbeRenderer(useWebGL);
  renderer.setSize(CANVAS.width, CANVAS.height, false);
  const uniforms = createRaymarchUniforms(RADIUS);
  const fieldCache = createOctantTextures(octant, FloatType);
  const mesh = createRaymarchVolumeMesh({ radius: RADIUS, fieldCache, uniforms });
  // Makes local and world space differ, so that a forgotten transform shows up as wrong pixels.
  mesh.rotation.y = 0.3;
  const scene = new Scene().add(mesh);
  const camera = new PerspectiveCamera(65, WIDTH / HEIGHT, 0.1, 100);
  const target = new RenderTarget(WIDTH, HEIGHT, { type: FloatType, depthBuffer: false });
  renderer.setClearColor(0, 0);
  renderer.setRenderTarget(target);

  for (const { cube, eye, name, pixelRatio = 1 } of VIEWS) {
    renderer.setPixelRatio(pixelRatio);
    applyRaymarchVolumeShape(mesh, cube ? 'cube' : 'sphere');
    // Must equal the steps given to marchRay below, or the two would sample at different places.
    setRaymarchVolumeSteps(mesh, 35);
    camera.position.set(...eye);
    camera.lookAt(0, 0, 0);
    renderer.render(scene, camera);
    const pixels = (await renderer.readRenderTargetPixelsAsync(target, 0, 0, WIDTH, HEIGHT)) as Float32Array;
    // Read after the draw, because rendering is what brings the world matrices of mesh and camera
    // up to date for this view.
    const toLocal = mesh.matrixWorld.clone().invert();
    const localEye = camera.position.clone().applyMatrix4(toLocal);
    let brightest = 0;
    let sumOfLight = 0;
    let sumOfErrors = 0;
    for (let pixel = 0; pixel < WIDTH * HEIGHT; pixel++) {
      const [column, row] = [pixel % WIDTH, Math.floor(pixel / WIDTH)];
      // WebGL reads rows back from the bottom, WebGPU from the top: row 0 is 0.5 here for one and
      // 11.5 for the other.
      const upward = useWebGL ? row + 0.5 : HEIGHT - row - 0.5;
      const direction = new Vector3((2 * (column + 0.5)) / WIDTH - 1, (2 * upward) / HEIGHT - 1, 0.5)
        .unproject(camera)
        .applyMatrix4(toLocal)
        .sub(localEye)
        .normalize();
      // The spread is half a pixel's height as a tangent, for a canvas 480 × 0.5 = 240 pixels
      // high, about 0.00265. It doesn't come from the target's 12 rows, and is 0 at full
      // resolution.
      const expected = marchRay({
        octant,
        eye: localEye.toArray(),
        direction: direction.toArray(),
        radius: RADIUS,
        steps: 35,
        cube,
        pixelSpread: pixelRatio < 1 ? Math.tan((65 / 360) * Math.PI) / (CANVAS.height * pixelRatio) : 0,
      } satisfies MarchedRay);
      const drawn = pixels.subarray(4 * pixel, 4 * pixel + 4);
      const light = Math.max(...expected);
      const error = Math.max(...expected.map((value, channel) => Math.abs(drawn[channel]! - value)));
      brightest = Math.max(brightest, light);
      sumOfLight += light;
      sumOfErrors += error;
      // A relative allowance with a small absolute one, since near black five percent would be
      // next to nothing. Light of 0.2 may be off by about 0.0103.
      expect(error, `${name}, pixel ${column}, ${row}`).toBeLessThan(0.05 * light + FAINTEST_LIGHT);
    }
    // Tighter than the limit for one pixel, so a small error that runs through the whole picture
    // still fails.
    expect(sumOfErrors / sumOfLight, name).toBeLessThan(0.015);
    // Keeps a nearly black picture from passing on the absolute allowance alone.
    expect(brightest, name).toBeGreaterThan(0.02);
  }
  renderer.dispose();
});
