import { texture, uniform, vec2 } from 'three/tsl';
import { type Camera, type PerspectiveCamera, type Renderer, type RenderTarget, Vector2 } from 'three/webgpu';
import type { PostStage } from './postNodes';
import { createPostTarget, type PostFormats } from './postTargets';
import { resolveSceneBounds } from './sceneBounds';
import { createScreenPass, screenPassUv } from './screenPass';

/** Samples along each side of a pixel, and how many there may be in all: what fills the screen is smooth enough. */
const FINEST = 4;
const MOST_SAMPLES = 600_000;

/** Draws a small body with many samples a pixel, for lines that are thinner than a pixel and would break into dots. */
type SupersampledScene = PostStage & {
  /** False when the body is too large for that, and nothing was drawn. */
  readonly render: (
    renderer: Renderer,
    scene: Parameters<Renderer['render']>[0],
    camera: Camera,
    target: RenderTarget,
  ) => boolean;
};

export function createSupersampledScene({ light }: PostFormats): SupersampledScene {
  const samples = createPostTarget('Tessel.samples', light);
  const origin = uniform(new Vector2());
  const extent = uniform(new Vector2());
  const pixel = uniform(new Vector2());
  // Each read lies between the samples of a quarter of the pixel, so that its filter takes the mean of them.
  const read = (x: number, y: number) =>
    texture<'vec4'>(
      samples.texture,
      screenPassUv
        .add(pixel.mul(vec2(x, y)))
        .sub(origin)
        .div(extent),
    );
  const mean = createScreenPass(
    'Tessel.meanOfSamples',
    read(-0.25, -0.25).add(read(0.25, -0.25)).add(read(-0.25, 0.25)).add(read(0.25, 0.25)).mul(0.25),
  );

  return {
    render(renderer, scene, camera, target) {
      const { width, height } = target;
      const seen = resolveSceneBounds(scene, camera, width, height);
      if (!seen) return false;
      const left = Math.floor(((seen.minX + 1) / 2) * width);
      const top = Math.floor(((1 - seen.maxY) / 2) * height);
      const columns = Math.ceil(((seen.maxX + 1) / 2) * width) - left;
      const rows = Math.ceil(((1 - seen.minY) / 2) * height) - top;
      const density = Math.min(FINEST, Math.floor(Math.sqrt(MOST_SAMPLES / (columns * rows))));
      if (density < 2) return false;

      samples.setSize(density * columns, density * rows);
      const view = camera as PerspectiveCamera;
      view.setViewOffset(width, height, left, top, columns, rows);
      renderer.setRenderTarget(samples);
      renderer.render(scene, camera);
      view.clearViewOffset();

      origin.value.set(left / width, top / height);
      extent.value.set(columns / width, rows / height);
      pixel.value.set(1 / width, 1 / height);
      mean.render(renderer, target, {
        minX: (2 * left) / width - 1,
        maxX: (2 * (left + columns)) / width - 1,
        minY: 1 - (2 * (top + rows)) / height,
        maxY: 1 - (2 * top) / height,
      });
      return true;
    },
    dispose() {
      samples.dispose();
      mean.dispose();
    },
  };
}
