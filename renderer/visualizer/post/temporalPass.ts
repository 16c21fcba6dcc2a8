import { Fn, float, max, min, mix, sqrt, texture, uniform, vec2, vec4 } from 'three/tsl';
import {
  type Camera,
  type PerspectiveCamera,
  type Renderer,
  type RenderTarget,
  type Texture,
  type UniformNode,
  Vector2,
} from 'three/webgpu';
import type { ScreenBounds } from '../volume/screenBounds';
import type { PostStage } from './postNodes';
import { createPostTarget, type PostFormats } from './postTargets';
import { createScreenPass, screenPassUv } from './screenPass';

/** How much of the newest frame goes into the picture. */
const NEWEST_SHARE = 0.05;
const JITTER_LENGTH = 32;

/** The n-th number of a sequence that fills 0 to 1 evenly, however long it runs. */
function halton(index: number, base: number): number {
  let [value, fraction, rest] = [0, 1, index];
  while (rest > 0) {
    fraction /= base;
    value += fraction * (rest % base);
    rest = Math.floor(rest / base);
  }
  return value;
}

/**
 * Temporal anti-aliasing: every frame looks through another point of each pixel, and the picture is the mean of what
 * the last ones saw, followed along the scene's motion. Where the old light doesn't fit among the new pixels around
 * it, it is pulled back to them, so nothing leaves a trail.
 */
type TemporalPass = PostStage & {
  /** Moves the camera's view by part of a pixel; to be undone with `settle` after the scene is drawn. */
  readonly jitter: (camera: Camera, width: number, height: number) => void;
  readonly settle: (camera: Camera) => void;
  /** Draws the mean, and answers where it is. */
  readonly render: (
    renderer: Renderer,
    width: number,
    height: number,
    bounds: Readonly<ScreenBounds>,
  ) => Texture;
};

export function createTemporalPass(
  sceneColor: Texture,
  motion: Texture,
  historyBlend: UniformNode<'float'>,
  { light }: PostFormats,
): TemporalPass {
  const targets = [
    createPostTarget('TesselTemporal.even', light),
    createPostTarget('TesselTemporal.odd', light),
  ];
  const history = texture<'vec4'>(targets[1]!.texture);
  const texelSize = uniform(new Vector2());
  const hasHistory = uniform(0);

  const pass = createScreenPass(
    'TesselTemporal',
    Fn(() => {
      const current = texture<'vec4'>(sceneColor, screenPassUv).level(float(0)).toVar();
      const sum = current.toVar();
      const squares = current.mul(current).toVar();
      for (const [x, y] of [
        [-1, -1],
        [0, -1],
        [1, -1],
        [-1, 0],
        [1, 0],
        [-1, 1],
        [0, 1],
        [1, 1],
      ] as const) {
        const neighbour = texture<'vec4'>(sceneColor, screenPassUv.add(texelSize.mul(vec2(x, y))))
          .level(float(0))
          .toVar();
        sum.addAssign(neighbour);
        squares.addAssign(neighbour.mul(neighbour));
      }
      const mean = sum.div(9).toVar();
      const deviation = sqrt(max(squares.div(9).sub(mean.mul(mean)), 0)).toVar();

      const before = screenPassUv.sub(texture<'vec4'>(motion, screenPassUv).level(float(0)).xy).toVar();
      const inside = before.x
        .greaterThanEqual(0)
        .and(before.x.lessThanEqual(1))
        .and(before.y.greaterThanEqual(0))
        .and(before.y.lessThanEqual(1));
      const old = max(min(history.sample(before).level(float(0)), mean.add(deviation)), mean.sub(deviation));
      const share = inside.select(historyBlend.mul(hasHistory).mul(1 - NEWEST_SHARE), float(0));
      return vec4(mix(current, old, share).rgb, current.a);
    })(),
  );

  let frame = 0;
  return {
    jitter(camera, width, height) {
      const index = (frame % JITTER_LENGTH) + 1;
      (camera as PerspectiveCamera).setViewOffset?.(
        width,
        height,
        halton(index, 2) - 0.5,
        halton(index, 3) - 0.5,
        width,
        height,
      );
    },
    settle: (camera) => (camera as PerspectiveCamera).clearViewOffset?.(),
    render(renderer, width, height, bounds) {
      const [target, previous] = [targets[frame % 2], targets[(frame + 1) % 2]] as [
        RenderTarget,
        RenderTarget,
      ];
      hasHistory.value = frame > 0 && previous.width === width && previous.height === height ? 1 : 0;
      frame++;
      target.setSize(width, height);
      texelSize.value.set(1 / width, 1 / height);
      history.value = previous.texture;
      pass.render(renderer, target, bounds);
      return target.texture;
    },
    dispose() {
      pass.dispose();
      for (const target of targets) target.dispose();
    },
  };
}
