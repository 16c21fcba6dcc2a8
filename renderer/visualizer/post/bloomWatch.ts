import { Fn, float, floor, int, Loop, luminance, max, uniform, vec2, vec4 } from 'three/tsl';
import { type Node, type Renderer, type TextureNode, UnsignedByteType, Vector2 } from 'three/webgpu';
import type { ScreenBounds } from '../volume/screenBounds';
import { createPostTarget } from './postTargets';
import { createScreenPass, screenPassUv } from './screenPass';

/** Pixels of the half-size picture, along each side, that one texel of the watch stands for. */
const BLOCK = 4;

/**
 * Finds out whether anything in a picture is bright enough to bloom. Usually nothing is, and the many passes of a
 * bloom would draw pure black. The answer comes a frame or two later; until the first one, there is light.
 */
type BloomWatch = {
  readonly seesLight: () => boolean;
  readonly look: (renderer: Renderer, width: number, height: number, bounds: Readonly<ScreenBounds>) => void;
  readonly dispose: () => void;
};

export function createBloomWatch(
  input: (uv: Node<'vec2'>) => TextureNode<'vec4'>,
  threshold: Node<'float'>,
): BloomWatch {
  const target = createPostTarget('TesselBloom.watch', UnsignedByteType, { nearest: true });
  const halfSize = uniform(new Vector2(1, 1));
  const blocks = uniform(new Vector2(1, 1));
  const pass = createScreenPass(
    'TesselBloom_watch',
    Fn(() => {
      const corner = floor(screenPassUv.mul(blocks)).mul(BLOCK).toVar();
      const brightest = float(0).toVar();
      Loop({ start: int(0), end: int(BLOCK * BLOCK), type: 'int' }, ({ i }) => {
        const pixel = corner.add(vec2(float(i.mod(BLOCK)), float(i.div(BLOCK)))).add(0.5);
        brightest.assign(max(brightest, luminance(input(pixel.div(halfSize)).level(float(0)).rgb)));
      });
      return vec4(brightest.greaterThan(threshold).select(float(1), float(0)));
    })(),
  );
  let light = true;
  let waiting = false;
  let disposed = false;
  return {
    seesLight: () => light,
    look(renderer, width, height, bounds) {
      if (waiting || disposed) return;
      halfSize.value.set(Math.floor(width / 2), Math.floor(height / 2));
      blocks.value.copy(halfSize.value).divideScalar(BLOCK).ceil();
      const { x, y } = blocks.value;
      target.setSize(x, y);
      pass.render(renderer, target, bounds);
      waiting = true;
      renderer.readRenderTargetPixelsAsync(target, 0, 0, x, y).then(
        (pixels) => {
          waiting = false;
          light = (pixels as Uint8Array).some((value) => value > 0);
        },
        () => {
          // Unknown is as good as light: the picture is then right, only dearer.
          waiting = false;
          light = true;
        },
      );
    },
    dispose() {
      disposed = true;
      pass.dispose();
      target.dispose();
    },
  };
}
