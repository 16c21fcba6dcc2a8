import {
  ACESFilmicToneMapping,
  PerspectiveCamera,
  RenderTarget,
  Scene,
  UnsignedByteType,
  WebGPURenderer,
} from 'three/webgpu';
import type { CompleteAudioFeatureModel, VolumeShape } from '#engine';
import type { OutputMode } from '#shared';
import { createBroadbandFieldSource } from '../field/broadbandFieldSource';
import { createCymaticFieldCache } from '../field/cymaticFieldCache';
import { applyOutputTopology } from '../post/outputTopology';
import {
  type BuiltPipeline,
  createWebGlFallbackPipeline,
  createWebGpuPostPipeline,
} from '../post/postPipeline';
import { createRaymarchUniforms } from '../volume/raymarchUniforms';
import {
  applyRaymarchVolumeShape,
  createRaymarchVolumeMesh,
  type RaysFor,
  setRaymarchVolumeSteps,
} from '../volume/raymarchVolumeMesh';

/** One instant of sound, and every choice that changes how it looks. */
export type PictureOrder = {
  readonly model: CompleteAudioFeatureModel;
  /** What was heard until a moment ago: the picture is still on its way from there. */
  readonly heardBefore?: CompleteAudioFeatureModel;
  readonly volumeShape?: VolumeShape;
  readonly outputMode?: OutputMode;
  readonly traaEnabled?: boolean;
  readonly smaaEnabled?: boolean;
  readonly steps?: number;
  readonly raysFor?: RaysFor;
  readonly eye?: readonly [number, number, number];
};

/** Draws pictures off the screen, from the sound's model to the last pixel. */
export type PictureStudio = {
  /** Red, green, blue and alpha, a byte each, first row on top; light is premultiplied. */
  readonly draw: (order: PictureOrder) => Promise<Uint8Array>;
  readonly close: () => Promise<void>;
};

/** How long after the sound before a picture is taken. */
const MOMENT_SECONDS = 0.05;
/** Frames until the temporal mean of a still picture has settled. */
const TEMPORAL_FRAMES = 32;

/** WebGL keeps the lowest row first. */
function turnRows(pixels: Uint8Array, width: number): Uint8Array {
  const turned = new Uint8Array(pixels.length);
  const stride = 4 * width;
  for (let offset = 0; offset < pixels.length; offset += stride) {
    turned.set(pixels.subarray(offset, offset + stride), pixels.length - offset - stride);
  }
  return turned;
}

export async function openPictureStudio({
  width,
  height,
  useWebGL = false,
  pixelRatio = 1,
}: {
  width: number;
  height: number;
  useWebGL?: boolean;
  /** Below 1 for pictures that will be stretched, as those of a GPU that is slow. */
  pixelRatio?: number;
}): Promise<PictureStudio> {
  const renderer = new WebGPURenderer({ forceWebGL: useWebGL, depth: false });
  await renderer.init();
  renderer.setPixelRatio(pixelRatio);
  renderer.setSize(width / pixelRatio, height / pixelRatio, false);
  renderer.toneMapping = ACESFilmicToneMapping;
  const screen = new RenderTarget(width, height, { type: UnsignedByteType, depthBuffer: false });
  renderer.setOutputRenderTarget(screen);

  const uniforms = createRaymarchUniforms();
  const radius = uniforms.uRadius.value;
  const source = createBroadbandFieldSource({ getApertureRadius: () => radius, useWebGL });
  const fieldCache = createCymaticFieldCache({
    radius: uniforms.uRadius,
    evaluateAperture: source.evaluateAperture,
    prepareAperture: source.prepare,
    getApertureRevision: () => source.read().revision,
    useWebGL,
  });
  const volume = createRaymarchVolumeMesh({ radius, fieldCache, uniforms });
  const scene = new Scene().add(volume);
  const camera = new PerspectiveCamera(65, width / height, 0.1, 100);
  const pipelines = new Map<boolean, BuiltPipeline>();
  let pictures = 0;

  function providePipeline(traaEnabled: boolean): BuiltPipeline {
    const build = useWebGL ? createWebGlFallbackPipeline : createWebGpuPostPipeline;
    const built =
      pipelines.get(traaEnabled) ??
      build(renderer, scene, camera, { renderProfile: { traaEnabled }, drawsStills: true });
    if (!built) throw new Error('The renderer runs on another backend than asked for');
    pipelines.set(traaEnabled, built);
    return built;
  }

  /** Lets the observer see one observation after the other, from the first one's timeline on. */
  async function show(models: readonly CompleteAudioFeatureModel[], volumeShape: VolumeShape) {
    const resetToken = `picture ${pictures}`;
    for (const [index, { topology, observation }] of models.entries()) {
      pictures++;
      // Each picture is the beginning of a timeline of its own: sounds may come in any order.
      source.upload({ topology: { ...topology, timelineRevision: pictures }, observation });
      if (pictures === 1) {
        await source.compile(renderer);
        await fieldCache.compile(renderer);
      }
      fieldCache.bake(renderer, {
        boundaryMode: topology.boundaryMode,
        volumeShape,
        observationTimeSeconds: index * MOMENT_SECONDS,
        observationAdvancing: true,
        geometryExposureSeconds: 0.4,
        observationResetToken: resetToken,
        observationCheckpointKey: null,
        modalFieldSpectralSeedDirection: [1, 0],
      });
    }
    fieldCache.updatePresentationCache(renderer);
  }

  return {
    async draw({
      model,
      heardBefore,
      volumeShape = 'sphere',
      outputMode = 'opaque',
      traaEnabled = false,
      smaaEnabled = true,
      steps = 70,
      raysFor = 'pixels',
      eye = [4.5, 4.5, 4.5],
    }) {
      await show(heardBefore ? [heardBefore, model] : [model], volumeShape);
      applyRaymarchVolumeShape(volume, volumeShape);
      setRaymarchVolumeSteps(volume, steps);
      volume.userData.raymarchRaysFor = raysFor;
      camera.position.set(...eye);
      camera.lookAt(0, 0, 0);
      const { pipeline, postNodes } = providePipeline(traaEnabled);
      applyOutputTopology(pipeline, postNodes, { outputMode, smaaEnabled });
      pipeline.render({ width, height });
      // The tables of the edge smoothing arrive in a task of their own.
      await new Promise((resolve) => setTimeout(resolve, 50));
      for (let count = traaEnabled ? TEMPORAL_FRAMES : 1; count > 0; count--)
        pipeline.render({ width, height });
      const pixels = (await renderer.readRenderTargetPixelsAsync(screen, 0, 0, width, height)) as Uint8Array;
      return useWebGL ? turnRows(pixels, width) : pixels;
    },

    async close() {
      for (const { pipeline } of pipelines.values()) pipeline.dispose();
      for (const resource of [fieldCache, source, volume.geometry, screen]) resource.dispose();
      for (const material of volume.userData.raymarchMaterialCache.values()) material.dispose();
      await renderer.dispose();
    },
  };
}
