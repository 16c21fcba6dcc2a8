import {
  dot,
  expression,
  floor,
  fract,
  inverseSqrt,
  ivec2,
  min,
  mix,
  screenCoordinate,
  sign,
  vec2,
  vec3,
  vec4,
} from 'three/tsl';
import {
  BufferGeometry,
  ClampToEdgeWrapping,
  Float32BufferAttribute,
  type FloatType,
  HalfFloatType,
  LinearFilter,
  type Node,
  RenderTarget,
} from 'three/webgpu';
import type { VolumeShape } from '#engine';
import { filterTexels, readTexel, type StoredTextureNode } from '../gpu/gpuTable';
import { type AxisOrder, sortAxes, unsortAxes } from './axisOrder';
import { BALL_KEPT_VOXELS, OCTANT_NODES } from './fieldCacheGrid';

// The observer lives on the nodes of one octant, a slice for each z, the slices one below the other in a tall
// texture. Only nodes x ≤ y + 1, y ≤ z + 1 are kept: the layer beyond the diagonals lets filtered reads reach
// across them, as node 0 does across the centre planes.

const WIDTH = OCTANT_NODES;
const HEIGHT = OCTANT_NODES * OCTANT_NODES;
/** Filtered reads stay within the outermost nodes. */
const FARTHEST = OCTANT_NODES - 1.501;

/** Two pictures of the observer: (signed distance, normal), and (pitch direction, support, fine detail authority). */
export const OBSERVER_PLANES = ['geometry', 'appearance'] as const;

export type ObserverTextureType = typeof HalfFloatType | typeof FloatType;

export function createObserverTarget(width = WIDTH, height = HEIGHT): RenderTarget {
  const target = new RenderTarget(width, height, {
    count: OBSERVER_PLANES.length,
    type: HalfFloatType,
    depthBuffer: false,
    generateMipmaps: false,
    minFilter: LinearFilter,
    magFilter: LinearFilter,
    wrapS: ClampToEdgeWrapping,
    wrapT: ClampToEdgeWrapping,
  });
  target.textures.forEach((texture, plane) => {
    texture.name = OBSERVER_PLANES[plane]!;
  });
  return target;
}

/** The corners of what is drawn of a slice, in texels. A slice's last row of sorted nodes is its `rows`-th. */
function outlineSlice(slice: number, shape: VolumeShape): [x: number, y: number][] {
  const rows = Math.min(slice + 2, OCTANT_NODES);
  const whole: [number, number][] = [
    [0, -1.5],
    [rows + 1.5, rows],
    [0, rows],
  ];
  if (shape === 'cube') return whole;
  // The eighth of a disc between an axis and the diagonal, with one straight cut in place of the arc.
  const radius = Math.sqrt(BALL_KEPT_VOXELS ** 2 - (slice - 0.5) ** 2);
  const top = Math.min(rows, radius + 1);
  const cut = Math.SQRT2 * radius + 2;
  if (top + top + 1.5 <= cut) return whole;
  return [
    [0, -1.5],
    [(cut + 1.5) / 2, (cut - 1.5) / 2],
    [cut - top, top],
    [0, top],
  ];
}

/**
 * Covers the nodes that are kept, in clip coordinates: one triangle for each slice, its long side between texel
 * centres. Where its tips reach into neighbouring slices, they only compute again what is computed there.
 */
export function createObserverGeometry(useWebGL: boolean) {
  const positions: number[] = [];
  const ranges = { sphere: { start: 0, count: 0 }, cube: { start: 0, count: 0 } };
  for (const shape of ['sphere', 'cube'] as const) {
    const start = positions.length / 3;
    for (let slice = 0; slice < OCTANT_NODES; slice++) {
      const [first, ...others] = outlineSlice(slice, shape);
      for (let corner = 1; corner < others.length; corner++) {
        for (const [x, y] of [first!, others[corner - 1]!, others[corner]!]) {
          const up = (2 * (slice * OCTANT_NODES + y)) / HEIGHT - 1;
          positions.push((2 * x) / WIDTH - 1, useWebGL ? up : -up, 0);
        }
      }
    }
    ranges[shape] = { start, count: positions.length / 3 - start };
  }
  const geometry = new BufferGeometry();
  geometry.name = 'TesselObserverOctantGeometry';
  geometry.setAttribute('position', new Float32BufferAttribute(positions, 3));
  return {
    geometry,
    /** From now on, what a volume of this shape needs. */
    cover: (shape: VolumeShape) => geometry.setDrawRange(ranges[shape].start, ranges[shape].count),
  };
}

/** The node that a fragment of the atlas stands for. */
export function readAtlasNode(useWebGL: boolean): Node<'vec3'> {
  const texel = floor(
    useWebGL ? (expression('gl_FragCoord.xy', 'vec2') as unknown as Node<'vec2'>) : screenCoordinate,
  ).toVar();
  const slice = floor(texel.y.add(0.5).div(OCTANT_NODES)).toVar();
  return vec3(texel.x, texel.y.sub(slice.mul(OCTANT_NODES)), slice).toVar();
}

/** Where a node stands in the atlas. */
const locateNode = (node: Node<'vec2'>, slice: Node<'float'>) =>
  vec2(node.x, slice.mul(OCTANT_NODES).add(node.y)).toVar();

/** The observer at some place: its distance to the surface, the surface's normal, and what it looks like. */
export interface ObserverState {
  readonly signedDistanceWorld: Node<'float'>;
  readonly surfaceNormal: Node<'vec3'>;
  /** (pitch direction, support, fine detail authority) */
  readonly appearance: Node<'vec4'>;
}

/** Reads the atlas at nodes and between them. `textures` are the nodes whose values the caller rebinds. */
export function createObserverReader([geometry, appearance]: readonly [
  StoredTextureNode,
  StoredTextureNode,
]) {
  return {
    /** At a sorted node; the normal stays in sorted order. */
    readNode(sorted: Node<'vec3'>) {
      const texel = ivec2(locateNode(sorted.xy, sorted.z)).toVar();
      return {
        geometry: readTexel(geometry, texel).toVar(),
        appearance: readTexel(appearance, texel).toVar(),
      };
    },
    /** Anywhere, given in voxels from the centre along each axis; beyond the radius, where it is reached. */
    readPlace(wanted: Node<'vec3'>, radius: Node<'float'>): ObserverState {
      const place = wanted.mul(min(radius.mul(inverseSqrt(dot(wanted, wanted).add(1e-6))), 1)).toVar();
      const side = sign(place).toVar();
      const { sorted, rank }: AxisOrder = sortAxes(min(place.abs(), vec3(FARTHEST)));
      const node = sorted.add(0.5).toVar();
      const lower = floor(node.z).toVar();
      const above = fract(node.z).toVar();
      const uv = locateNode(node.xy, lower).add(0.5).div(vec2(WIDTH, HEIGHT)).toVar();
      const uvAbove = uv.add(vec2(0, OCTANT_NODES / HEIGHT)).toVar();
      const filter = (texture: StoredTextureNode) =>
        mix(filterTexels(texture, uv), filterTexels(texture, uvAbove), above).toVar();
      const surface = filter(geometry);
      const look = filter(appearance);
      // Authority says whether there is detail, so it moves in whole voxels within a slice.
      const nearest = ivec2(locateNode(floor(node.xy.add(0.5)), lower)).toVar();
      const authority = readTexel(appearance, nearest).w;
      const authorityAbove = readTexel(appearance, nearest.add(ivec2(0, OCTANT_NODES))).w;
      return {
        signedDistanceWorld: surface.x,
        surfaceNormal: unsortAxes(surface.yzw, rank).mul(side),
        appearance: vec4(look.xyz, mix(authority, authorityAbove, above)),
      };
    },
  };
}
