import {
  Break,
  bool,
  ceil,
  clamp,
  dot,
  Fn,
  float,
  If,
  int,
  Loop,
  max,
  min,
  normalize,
  property,
  sign,
  sqrt,
  vec2,
  vec3,
  vec4,
} from 'three/tsl';
import type { Node, NodeBuilder } from 'three/webgpu';
import type { OpticalTransfer } from './cymaticPlasmaTransfer';
import type { VolumeView } from './volumeView';

/** The mesh is this much larger than the cavity inside it. */
export const VOLUME_MARGIN = 1.01;

/** What a draw of the volume leaves for the scene pass's further outputs to read, under these names. */
export const RAYMARCH_SHADER_VARIABLES = {
  light: property('vec3', 'tesselRaymarchLight'),
  baseLight: property('vec3', 'tesselRaymarchBaseLight'),
  accentLight: property('vec3', 'tesselRaymarchAccentLight'),
  transmittance: property('float', 'tesselRaymarchTransmittance'),
  /** How far the light moved over the screen since the last frame. */
  motion: property('vec2', 'tesselRaymarchMotion'),
};

/** The loop that runs as long as something holds; the library's types only know counted ones. */
const While = Loop as unknown as (condition: Node<'bool'>, body: () => void) => void;

/** Where a ray enters and leaves the volume; it misses it when it would leave before it enters. */
type Crossing = { readonly entry: Node<'float'>; readonly exit: Node<'float'> };
type Ray = { readonly origin: Node<'vec3'>; readonly direction: Node<'vec3'> };

function crossSphere({ origin, direction }: Ray, radius: Node<'float'>): Crossing {
  const nearest = dot(origin, direction).negate().toVar();
  const offset = origin.add(direction.mul(nearest));
  const half = sqrt(max(radius.mul(radius).sub(dot(offset, offset)), 0)).toVar();
  return { entry: nearest.sub(half), exit: nearest.add(half) };
}

function crossCube({ origin, direction }: Ray, radius: Node<'float'>): Crossing {
  // A component of exactly 0 counts as positive, so a ray along a face still finds its two planes.
  const side = sign(direction).add(0.5).sign();
  const slope = side.mul(max(direction.abs(), 1e-6)).reciprocal().toVar();
  const first = origin.negate().sub(radius).mul(slope).toVar();
  const second = origin.negate().add(radius).mul(slope).toVar();
  const entries = min(first, second).toVar();
  const exits = max(first, second).toVar();
  return {
    entry: max(entries.x, max(entries.y, entries.z)),
    exit: min(exits.x, min(exits.y, exits.z)),
  };
}

/**
 * How much of the light behind a piece of the medium is left, and the light that the piece gives for each unit it
 * emits. The plasma is thin (extinction × length stays below 0.15), so the first terms of the exponential say all.
 */
export function integrateSegmentExtinction(extinction: Node<'float'>, length: Node<'float'>) {
  const depth = extinction.mul(length).toVar();
  const series = depth.mul(depth.div(6).sub(0.5)).add(1).toVar();
  return { falloff: depth.mul(series).oneMinus(), segmentIntegral: length.mul(series) };
}

/** Where the screen shows a place, from 0 to 1, the first row on top. */
function screenPlace(clipFromLocal: Node<'mat4'>, place: Node<'vec3'>): Node<'vec2'> {
  const clip = clipFromLocal.mul(vec4(place, 1)).toVar();
  return clip.xy.div(clip.w).mul(vec2(0.5, -0.5));
}

/**
 * Marches one ray for each pixel and gives premultiplied light with its coverage. The way through the volume is cut
 * into equal segments of two samples each, only the last one shorter. From outside, the segments are laid from the
 * near side; from close by or inside, from the far side, so that they stand still while the camera moves.
 */
export function createRaymarchVolumeOutput({
  view,
  cube,
  radius,
  steps,
  transfer,
}: {
  view: VolumeView;
  cube: boolean;
  radius: Node<'float'>;
  /** Samples across the volume's diameter. */
  steps: Node<'float'>;
  transfer: OpticalTransfer | null;
}): Node<'vec4'> {
  const named = RAYMARCH_SHADER_VARIABLES;
  return Fn((builder: NodeBuilder) => {
    const followsMotion = builder.renderer.getMRT()?.has('velocity') === true;
    const light = vec3(0).toVar();
    const lightDistance = float(0).toVar();
    const baseLight = vec3(0).toVar();
    const transmittance = float(1).toVar();

    const ray = { origin: view.eyeLocal, direction: normalize(view.towardPixelLocal).toVar() };
    const cross = cube ? crossCube : crossSphere;
    const { entry, exit } = cross(ray, radius);
    const near = max(entry, 0).toVar();
    const way = exit.sub(near).toVar();

    if (transfer) {
      If(way.greaterThan(0), () => {
        const segment = max(radius.mul(2), 1e-4)
          .div(max(ceil(steps.div(2)), 1))
          .toVar();
        const diameter = cube ? 2 * Math.sqrt(3) : 2;
        const most = max(ceil(radius.mul(diameter).div(segment)), 1);
        const segments = clamp(ceil(way.div(segment)), 1, most).toVar();
        const samples = int(segments).mul(2).toVar();

        const fromFarSide = cross(ray, radius.mul(VOLUME_MARGIN)).exit.lessThanEqual(radius.mul(2));
        const fullStep = segment.mul(0.5).toVar();
        const shortStep = min(way.sub(segments.sub(1).mul(segment)), segment)
          .mul(0.5)
          .toVar();
        const firstShort = fromFarSide.select(int(0), samples.sub(2)).toVar();

        const sampleTransfer = transfer.createOpticalTransferRaySampler({
          rayOriginLocal: ray.origin,
          unitRayDirLocal: ray.direction,
        });
        const index = int(0).toVar();
        const reached = near.toVar();
        const stepSize = float(0).toVar();
        const found = bool(false).toVar();
        While(index.lessThan(samples), () => {
          // Most samples are empty: this loop only looks for the next one with light, and shading waits outside.
          found.assign(false);
          const sampleDistance = float(0).toVar();
          let probe!: ReturnType<typeof sampleTransfer>;
          While(index.lessThan(samples), () => {
            const isShort = index.greaterThanEqual(firstShort).and(index.lessThan(firstShort.add(2)));
            stepSize.assign(isShort.select(shortStep, fullStep));
            sampleDistance.assign(stepSize.mul(0.5).add(reached));
            reached.addAssign(stepSize);
            index.addAssign(1);
            probe = sampleTransfer({ sampleDistance, stepSize });
            If(probe.carriesLight, () => {
              found.assign(true);
              Break();
            });
          });
          If(found, () => {
            const { baseRadiance, accent, extinction } = probe.resolve();
            const { falloff, segmentIntegral } = integrateSegmentExtinction(extinction, stepSize);
            const gained = baseRadiance.mul(transmittance.mul(segmentIntegral)).toVar();
            baseLight.addAssign(gained);
            light.addAssign(gained.mul(accent.add(1)));
            if (followsMotion) lightDistance.addAssign(gained.g.mul(sampleDistance));
            transmittance.mulAssign(falloff);
          });
        });
      });
    }

    if (followsMotion) {
      // The light of a ray has no single place: its mean one is followed.
      const place = lightDistance.div(max(baseLight.g, 1e-9)).mul(ray.direction).add(ray.origin).toVar();
      const moved = screenPlace(view.clipFromLocal, place).sub(
        screenPlace(view.previousClipFromLocal, place),
      );
      named.motion.assign(baseLight.g.greaterThan(1e-6).select(moved, vec2(0)));
    }
    named.light.assign(light);
    named.baseLight.assign(baseLight);
    named.accentLight.assign(light.sub(baseLight));
    named.transmittance.assign(transmittance);
    return vec4(light, clamp(transmittance.oneMinus(), 0, 1));
  })();
}
