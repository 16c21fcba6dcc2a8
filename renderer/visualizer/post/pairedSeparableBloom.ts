import { float, luminance, mix, smoothstep, texture, uniform, vec4 } from 'three/tsl';
import {
  type Node,
  type Renderer,
  type RenderTarget,
  type Texture,
  type TextureNode,
  Vector2,
} from 'three/webgpu';
import type { BloomPass, BloomUniforms } from './postNodes';
import { createPostTarget, type PostFormats } from './postTargets';
import { createScreenPass, screenPassUv } from './screenPass';

/** Texels that the blur of each level reaches, from the finest to the coarsest. */
export const PAIRED_BLOOM_KERNEL_SIZES: readonly number[] = Object.freeze([6, 10, 14, 18, 22]);

const LEVEL_FACTORS = [1, 0.8, 0.6, 0.4, 0.2] as const;

/** One read of a blur: between two texels, it returns both in the right proportion. */
type PairedTap = { readonly offset: number; readonly weight: number };

export function createPairedTaps(kernelSize: number): readonly PairedTap[] {
  const sigma = kernelSize / 3;
  const gaussian = (texel: number) => (0.39894 * Math.exp((-0.5 * texel ** 2) / sigma ** 2)) / sigma;
  const taps: PairedTap[] = [Object.freeze({ offset: 0, weight: gaussian(0) })];
  for (let texel = 1; texel < kernelSize; texel += 2) {
    const near = gaussian(texel);
    const far = texel + 1 < kernelSize ? gaussian(texel + 1) : 0;
    const offset = (texel * near + (texel + 1) * far) / (near + far);
    taps.push(Object.freeze({ offset, weight: near + far }));
  }
  return Object.freeze(taps);
}

/** Blurs one texture into a target along one axis. The taps are constants of the shader. */
function createPairedBlur(
  kernelSize: number,
  from: Texture,
  to: RenderTarget,
  [x, y]: readonly [number, number],
): { render: (renderer: Renderer) => void; dispose: () => void } {
  const source = texture<'vec4'>(from);
  const step = uniform(new Vector2());
  const [centre, ...taps] = createPairedTaps(kernelSize) as [PairedTap, ...PairedTap[]];
  const read = (offset: Node<'vec2'>) => source.sample(screenPassUv.add(offset)).rgb;
  const blurred = taps.reduce(
    (sum, { offset, weight }) => {
      const distance = step.mul(offset);
      return sum.add(read(distance).add(read(distance.negate())).mul(weight));
    },
    source.sample(screenPassUv).rgb.mul(centre.weight) as Node<'vec3'>,
  );
  const pass = createScreenPass('TesselBloom_separable_paired', vec4(blurred, 1));
  return {
    render(renderer) {
      step.value.set(x / to.width, y / to.height);
      pass.render(renderer, to);
    },
    dispose: pass.dispose,
  };
}

/** Bloom as a stage of its own: what its source shines beyond the threshold, spread at five sizes. */
type PairedSeparableBloom = BloomPass & {
  readonly texture: Texture;
  readonly render: (renderer: Renderer, width: number, height: number) => void;
};

export function createPairedSeparableBloom(
  input: (uv: Node<'vec2'>) => TextureNode<'vec4'>,
  { strength, radius, threshold }: Omit<BloomUniforms, 'enabled'>,
  { light }: PostFormats,
): PairedSeparableBloom {
  const createLevels = (name: string) =>
    PAIRED_BLOOM_KERNEL_SIZES.map((_, level) => createPostTarget(`TesselBloom.${name}${level}`, light));
  const bright = createPostTarget('TesselBloom.bright', light);
  const acrossTargets = createLevels('horizontal');
  const downTargets = createLevels('vertical');

  const color = input(screenPassUv).toVar();
  const brightPass = createScreenPass(
    'TesselBloom_bright',
    color.mul(smoothstep(threshold, threshold.add(0.01), luminance(color.rgb))),
  );
  const blurs = PAIRED_BLOOM_KERNEL_SIZES.flatMap((kernelSize, level) => {
    const source = level === 0 ? bright : downTargets[level - 1]!;
    const [across, down] = [acrossTargets[level]!, downTargets[level]!];
    return [
      createPairedBlur(kernelSize, source.texture, across, [1, 0]),
      createPairedBlur(kernelSize, across.texture, down, [0, 1]),
    ];
  });
  // The finest level's first target is free again by now.
  const output = acrossTargets[0]!;
  const composite = createScreenPass(
    'TesselBloom_composite',
    downTargets
      .map(({ texture: level }, index) => {
        const factor = LEVEL_FACTORS[index]!;
        return texture<'vec4'>(level, screenPassUv).mul(mix(float(factor), float(1.2 - factor), radius));
      })
      .reduce((sum, level) => sum.add(level))
      .mul(strength),
  );

  return {
    strength,
    radius,
    threshold,
    texture: output.texture,
    render(renderer, width, height) {
      let size = [Math.floor(width / 2), Math.floor(height / 2)] as [number, number];
      bright.setSize(...size);
      for (const level of PAIRED_BLOOM_KERNEL_SIZES.keys()) {
        const usable = size.map((side) => Math.max(side, 1)) as [number, number];
        acrossTargets[level]!.setSize(...usable);
        downTargets[level]!.setSize(...usable);
        size = [Math.floor(size[0] / 2), Math.floor(size[1] / 2)];
      }
      brightPass.render(renderer, bright);
      for (const blur of blurs) blur.render(renderer);
      composite.render(renderer, output);
    },
    dispose() {
      for (const pass of [brightPass, ...blurs, composite]) pass.dispose();
      for (const target of [bright, ...acrossTargets, ...downTargets]) target.dispose();
    },
  };
}
