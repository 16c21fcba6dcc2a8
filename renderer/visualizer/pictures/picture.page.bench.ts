import { float, mrt, output, texture3D, vec3, vec4 } from 'three/tsl';
import {
  ACESFilmicToneMapping,
  FloatType,
  GPUTimer,
  type Material,
  type Mesh,
  type Node,
  PerspectiveCamera,
  RenderTarget,
  Scene,
  UnsignedByteType,
} from 'three/webgpu';
import { test } from 'vitest';
import { readRecordedModel } from '../../../tests/sounds/recordedModel';
import { createBroadbandFieldSource } from '../field/broadbandFieldSource';
import { createCymaticFieldCache } from '../field/cymaticFieldCache';
import { createProbeRenderer } from '../gpu/shaderProbe';
import { createWebGpuPostPipeline } from '../post/postPipeline';
import { createScreenPass, screenPassUv } from '../post/screenPass';
import { createRaymarchUniforms } from '../volume/raymarchUniforms';
import { createRaymarchVolumeMesh } from '../volume/raymarchVolumeMesh';
import { RAYMARCH_SHADER_VARIABLES } from '../volume/volumeIntegrator';

const ROUNDS = 12;
const VOLUME = 'volume';
const BARE = 'bare reads';
const BARE_READS = 32;

/** The sphere's rectangle, as a share of a 16:10 screen seen from the default place. */
const DRAWN_SHARE = 0.3;

/** Reads for each pixel of the screen; where a shader ends early, the most there are. */
const READS_OF_PASS: Record<string, number> = {
  TesselBloom_watch: 0.25 * DRAWN_SHARE,
  TesselBloom: 7,
  'Tessel.compose.opaque': 5 * DRAWN_SHARE,
  'Tessel.compose.opaque.bloom': 6,
  TesselSMAA_edges: 7 * DRAWN_SHARE,
  TesselSMAA_weights: DRAWN_SHARE,
  'Tessel.smoothed.screen': 4 * DRAWN_SHARE,
};

/** The many passes of a bloom count as one. */
const groupOf = (pass: string) => pass.replace(/^(TesselBloom)_(?!watch).*/, '$1');

const column = (value: number, digits = 1) => value.toFixed(digits).padStart(9);

test.for(['beat', 'chord', 'voice'] as const)('one picture, pass by pass (%s)', async (sound) => {
  const renderer = await createProbeRenderer(false);
  renderer.toneMapping = ACESFilmicToneMapping;
  const uniforms = createRaymarchUniforms();
  const source = createBroadbandFieldSource({ getApertureRadius: () => 3 });
  const fieldCache = createCymaticFieldCache({
    radius: uniforms.uRadius,
    evaluateAperture: source.evaluateAperture,
    prepareAperture: source.prepare,
    getApertureRevision: () => source.read().revision,
  });
  const { topology, observation } = readRecordedModel(sound);
  source.upload({ topology, observation });
  await source.compile(renderer);
  await fieldCache.compile(renderer);
  fieldCache.bake(renderer, {
    boundaryMode: topology.boundaryMode,
    volumeShape: 'sphere',
    observationTimeSeconds: 0,
    observationAdvancing: true,
    geometryExposureSeconds: 0.4,
    observationResetToken: 'bench',
    observationCheckpointKey: null,
    modalFieldSpectralSeedDirection: [1, 0],
  });
  fieldCache.updatePresentationCache(renderer);
  const volume = createRaymarchVolumeMesh({
    radius: 3,
    fieldCache,
    uniforms,
  });
  const scene = new Scene().add(volume);
  const camera = new PerspectiveCamera(65, 1.6, 0.1, 100);
  camera.position.set(4.5, 4.5, 4.5);
  camera.lookAt(0, 0, 0);

  async function countReads(width: number, height: number): Promise<number> {
    camera.aspect = width / height;
    camera.updateProjectionMatrix();
    const target = new RenderTarget(width, height, { type: FloatType, count: 2, depthBuffer: false });
    target.textures[0]!.name = 'output';
    target.textures[1]!.name = 'reads';
    renderer.setMRT(mrt({ output, reads: vec4(RAYMARCH_SHADER_VARIABLES.reads) }));
    renderer.setRenderTarget(target);
    renderer.setClearColor(0, 0);
    renderer.render(scene, camera);
    renderer.setMRT(null);
    renderer.setRenderTarget(null);
    const pixels = (await renderer.readRenderTargetPixelsAsync(
      target,
      0,
      0,
      width,
      height,
      1,
    )) as Float32Array;
    target.dispose();
    return pixels.reduce((sum, reads, index) => (index % 4 === 0 ? sum + reads : sum), 0);
  }

  const fullHd = await countReads(1920, 1080);
  const [width, height] = [1280, 800];
  const volumeReads = await countReads(width, height);

  const timings: { readonly name: string; readonly time: Promise<number> }[] = [];
  const render = renderer.render.bind(renderer);
  renderer.render = (drawn, eye) => {
    const name = drawn === scene ? VOLUME : groupOf(((drawn as unknown as Mesh).material as Material).name);
    const timer = new GPUTimer(renderer);
    timer.begin();
    render(drawn, eye);
    timings.push({ name, time: timer.end().then((result) => result?.delta ?? Number.NaN) });
  };

  const screen = new RenderTarget(width, height, { type: UnsignedByteType, depthBuffer: false });
  renderer.setOutputRenderTarget(screen);
  const { pipeline } = createWebGpuPostPipeline(renderer, scene, camera)!;
  const bareTarget = new RenderTarget(width / 2, height / 2, { type: FloatType, depthBuffer: false });
  const bare = createScreenPass(
    BARE,
    (() => {
      let total: Node<'vec4'> = vec4(0);
      for (let index = 0; index < BARE_READS; index++) {
        const place = vec3(screenPassUv, (index + 0.5) / BARE_READS);
        total = total.add(
          texture3D(fieldCache.observerGeometryTexture, place, float(0)) as unknown as Node<'vec4'>,
        );
      }
      return total;
    })(),
  );
  const times = new Map<string, number[]>();
  for (let round = 0; round < ROUNDS; round++) {
    pipeline.render({ width, height });
    bare.render(renderer, bareTarget);
    renderer.setRenderTarget(null);
    const sums = new Map<string, number>();
    for (const { name, time } of timings.splice(0)) sums.set(name, (sums.get(name) ?? 0) + (await time));
    for (const [name, ms] of sums) times.set(name, [...(times.get(name) ?? []), ms]);
  }

  const pixels = width * height;
  const bareReads = (BARE_READS * pixels) / 4;
  // Passes of the first rounds only are those that looked for something to bloom.
  const quietest = [...times]
    .filter(([, all]) => all.length > ROUNDS / 2)
    .map(([name, all]) => [name, Math.min(...all)] as const);
  const bareMs = Math.min(...times.get(BARE)!) / bareReads;
  const known: Record<string, number> = { [VOLUME]: volumeReads, [BARE]: bareReads };
  const lines = quietest.map(([name, ms]) => {
    const reads = known[name] ?? READS_OF_PASS[name]! * pixels;
    return `${name.padEnd(32)}${column(reads / pixels, 2)}${column(reads / 1e6)}${column(ms)}${column(ms / (reads * bareMs), 2)}`;
  });
  console.log(
    [
      `${sound}, ${width} × ${height}, 70 steps; at 1920 × 1080 the volume reads ${(fullHd / 1e6).toFixed(1)} M texels`,
      `${'pass'.padEnd(32)}reads/pixel  M reads       ms   × bare`,
      ...lines,
    ].join('\n'),
  );
  pipeline.dispose();
  await renderer.dispose();
});
