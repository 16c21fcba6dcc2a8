import {
  ACESFilmicToneMapping,
  type Color,
  Mesh,
  MeshBasicNodeMaterial,
  PerspectiveCamera,
  PlaneGeometry,
  RenderTarget,
  Scene,
  UnsignedByteType,
  type WebGPURenderer,
} from 'three/webgpu';
import { expect, test, vi } from 'vitest';
import { resolveRenderQualityProfile } from '#engine';
import { createProbeRenderer, PROBE_BACKENDS } from '../gpu/shaderProbe';
import { toDisplayColor } from './displayTransform';
import { applyOutputTopology } from './outputTopology';
import { createWebGlFallbackPipeline, createWebGpuPostPipeline } from './postPipeline';
import { cutTemporalHistory } from './temporalHistory';
import { createPostPipelineRefs } from './usePostPipeline';

const SIZE = 64;
type Rgb = [number, number, number];

/** A tilted bright square before a picture of 64 × 64 pixels, drawn the way the canvas would show it. */
async function openStage(useWebGL: boolean, renderProfile: object = {}) {
  const renderer = await createProbeRenderer(useWebGL);
  renderer.toneMapping = ACESFilmicToneMapping;
  const screen = new RenderTarget(SIZE, SIZE, { type: UnsignedByteType, depthBuffer: false });
  renderer.setOutputRenderTarget(screen);
  const material = new MeshBasicNodeMaterial();
  const square = new Mesh(new PlaneGeometry(1, 1), material);
  square.rotation.z = 0.3;
  const scene = new Scene().add(square);
  const camera = new PerspectiveCamera(90, 1, 0.1, 10);
  camera.position.z = 1;
  const build = useWebGL ? createWebGlFallbackPipeline : createWebGpuPostPipeline;
  const { pipeline, postNodes } = build(renderer, scene, camera, { renderProfile, smoothsEdges: true })!;
  return {
    pipeline,
    postNodes,
    square,
    paint: (color: Rgb) => (material.color as Color).setRGB(...color),
    async draw() {
      pipeline.render({ width: SIZE, height: SIZE });
      const pixels = await renderer.readRenderTargetPixelsAsync(screen, 0, 0, SIZE, SIZE);
      return (x: number, y: number) => [...pixels.slice(4 * (SIZE * y + x), 4 * (SIZE * y + x) + 4)];
    },
    close() {
      pipeline.dispose();
      (renderer as WebGPURenderer).dispose();
    },
  };
}

/** The display's shoulder, in double precision. */
function foldHighlights(color: Rgb): Rgb {
  const luminance = 0.2126 * color[0] + 0.7152 * color[1] + 0.0722 * color[2];
  const folded = 0.72 + 0.24 * (1 - Math.exp(-(luminance - 0.72) / 1.2));
  const shown = color.map((channel) => (luminance > 0.72 ? (channel * folded) / luminance : channel));
  const guard = Math.min(1, 0.985 / Math.max(...shown));
  return shown.map((channel) => channel * guard) as Rgb;
}

const bytes = (color: readonly number[]) => color.map((channel) => Math.round(255 * channel));

function expectNear(actual: number[], expected: number[], tolerance = 1) {
  const distance = Math.max(...expected.map((value, channel) => Math.abs(value - actual[channel]!)));
  expect(distance, `${actual} is not ${expected}`).toBeLessThanOrEqual(tolerance);
}

test.for(PROBE_BACKENDS)(
  'light reaches the screen as the display wants it ($backend)',
  async ({ useWebGL }) => {
    const stage = await openStage(useWebGL);
    stage.postNodes.bloomUniforms.enabled.value = 0;
    for (const color of [
      [0.2, 0.4, 0.1],
      [1, 1, 1],
      [4, 0, 0],
      [6, 3, 9],
    ] as Rgb[]) {
      stage.paint(color);
      const pixel = await stage.draw();
      expectNear(pixel(32, 32), [...bytes(toDisplayColor(foldHighlights(color))), 255]);
      expect(pixel(2, 2)).toEqual([0, 0, 0, 255]);
    }

    const background: Rgb = [0.02, 0.05, 0.2];
    stage.postNodes.outputUniforms.backgroundColor.value.setRGB(...background);
    stage.paint([0.2, 0.1, 0.3]);
    const before = await stage.draw();
    expectNear(before(2, 2), [...bytes(toDisplayColor(background)), 255]);
    expectNear(before(32, 32), bytes(toDisplayColor([0.22, 0.15, 0.5])));

    applyOutputTopology(stage.pipeline, stage.postNodes, { outputMode: 'transparent' });
    expect((await stage.draw())(2, 2)).toEqual([0, 0, 0, 0]);
    stage.close();
  },
);

test.for(PROBE_BACKENDS)(
  'bloom spreads what is too bright, and costs nothing else ($backend)',
  async ({ useWebGL }) => {
    const stage = await openStage(useWebGL);
    stage.paint([8, 8, 8]);
    const bright = await stage.draw();
    expect(bright(32, 8)[0]).toBeGreaterThan(20);
    expect(bright(32, 1)[0]).toBeGreaterThan(0);

    stage.paint([0.9, 0.9, 0.9]);
    const composite = vi.spyOn(stage.postNodes.bloomPass as unknown as { render: () => void }, 'render');
    await stage.draw();
    const whileLooking = composite.mock.calls.length;
    const dim = await stage.draw();
    expect(composite.mock.calls.length).toBe(whileLooking);
    expect(dim(32, 1)).toEqual([0, 0, 0, 255]);
    stage.close();
  },
);

test.for(PROBE_BACKENDS)(
  'edges are smoothed, and nothing else is touched ($backend)',
  async ({ useWebGL }) => {
    const stage = await openStage(useWebGL);
    stage.paint([0.6, 0.6, 0.6]);
    const countShades = async (smaaEnabled: boolean) => {
      applyOutputTopology(stage.pipeline, stage.postNodes, { outputMode: 'opaque', smaaEnabled });
      const pixel = await stage.draw();
      const shades = Array.from(
        { length: SIZE * SIZE },
        (_, index) => pixel(index % SIZE, Math.floor(index / SIZE))[0]!,
      );
      return { inside: pixel(32, 32), between: shades.filter((shade) => shade > 20 && shade < 180).length };
    };
    const plain = await countShades(false);
    // The library's tables load by themselves; until they are there, nothing is blended.
    const smoothed = await vi.waitFor(async () => {
      const result = await countShades(true);
      expect(result.between).toBeGreaterThan(plain.between + 20);
      return result;
    }, 30_000);
    expect(smoothed.inside).toEqual(plain.inside);
    stage.close();
  },
);

test.for(
  PROBE_BACKENDS.flatMap((backend) => [false, true].map((traaEnabled) => ({ ...backend, traaEnabled }))),
)(
  'a line of the logo that is thinner than a pixel stays whole ($backend, temporal smoothing: $traaEnabled)',
  async ({ useWebGL, traaEnabled }) => {
    const stage = await openStage(useWebGL, { traaEnabled });
    applyOutputTopology(stage.pipeline, stage.postNodes, { outputMode: 'opaque', smaaEnabled: false });
    stage.paint([0.6, 0.6, 0.6]);
    stage.square.scale.x = 0.015;
    const countBrokenRows = async () => {
      const pixel = await stage.draw();
      const isDark = (y: number) =>
        Array.from({ length: SIZE }, (_, x) => pixel(x, y)[0]!).every((shade) => shade < 40);
      return Array.from({ length: 24 }, (_, row) => 20 + row).filter(isDark).length;
    };
    expect(await countBrokenRows()).toBeGreaterThan(0);
    stage.square.userData['idleLogoLayer'] = 'core';
    expect(await countBrokenRows()).toBe(0);
    stage.close();
  },
);

test.for(PROBE_BACKENDS)(
  'the temporal mean smooths a still picture and lets go of one that jumped ($backend)',
  async ({ useWebGL }) => {
    const stage = await openStage(useWebGL, { traaEnabled: true });
    applyOutputTopology(stage.pipeline, stage.postNodes, { outputMode: 'opaque', smaaEnabled: false });
    stage.paint([0.6, 0.6, 0.6]);
    const readEdge = async () => {
      const pixel = await stage.draw();
      return new Set(Array.from({ length: 40 }, (_, index) => pixel(12 + index, 18)[0]!)).size;
    };
    const first = await readEdge();
    for (let frame = 0; frame < 24; frame++) stage.pipeline.render({ width: SIZE, height: SIZE });
    expect(await readEdge()).toBeGreaterThan(first + 3);

    stage.square.visible = false;
    cutTemporalHistory(stage.postNodes, 1);
    expect((await stage.draw())(32, 32)).toEqual([0, 0, 0, 255]);
    stage.close();
  },
);

test('another rate keeps the pipeline and its history, other stages bring a new one', async () => {
  const renderer = await createProbeRenderer(false);
  const profile = (targetFps: number, traaEnabled: boolean) =>
    resolveRenderQualityProfile({
      qualityPreset: 'custom',
      targetFps,
      postProcessOverrides: { traaEnabled },
    });
  const profileRef = { current: profile(60, false) };
  const refs = createPostPipelineRefs(renderer, new Scene(), new PerspectiveCamera(), profileRef);
  const first = refs.ensurePipeline();
  profileRef.current = profile(30, false);
  expect(refs.ensurePipeline()).toBe(first);
  profileRef.current = profile(30, true);
  expect(refs.ensurePipeline()).not.toBe(first);
  expect(refs.postNodesRef.current?.traaNode).not.toBeNull();
  refs.disposePipeline();
  (renderer as WebGPURenderer).dispose();
});
