import {
  expression,
  floor,
  fract,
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
import { type AxisOrder, sortAxes, unsortAxes } from './axisOrder';
import { OCTANT_NODES } from './fieldCacheGrid';
import { filterTexels, readTexel, type StoredTextureNode } from './gpuTable';

// The observer lives on the nodes of one octant, a slice for each z, the slices side by side as tiles of one
// texture. Only nodes x ≤ y + 1, y ≤ z + 1 are kept: the layer beyond the diagonals lets filtered reads reach
// across them, as node 0 does across the centre planes.

const TILES_IN_ROW = 9;
const WIDTH = TILES_IN_ROW * OCTANT_NODES;
const HEIGHT = Math.ceil(OCTANT_NODES / TILES_IN_ROW) * OCTANT_NODES;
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

/** Where a slice's tile begins. */
export const locateSlice = (slice: number): [number, number] => [
  (slice % TILES_IN_ROW) * OCTANT_NODES,
  Math.floor(slice / TILES_IN_ROW) * OCTANT_NODES,
];

/**
 * Covers the nodes that are kept, in clip coordinates: one triangle for each slice, its long side between texel
 * centres. Where its tips reach into neighbouring tiles, they only compute again what is computed there.
 */
export function createObserverGeometry(useWebGL: boolean): BufferGeometry {
  const positions: number[] = [];
  for (let slice = 0; slice < OCTANT_NODES; slice++) {
    const [left, top] = locateSlice(slice);
    const rows = Math.min(slice + 2, OCTANT_NODES);
    for (const [x, y] of [
      [0, -1.5],
      [rows + 1.5, rows],
      [0, rows],
    ] as const) {
      const up = (2 * (top + y)) / HEIGHT - 1;
      positions.push((2 * (left + x)) / WIDTH - 1, useWebGL ? up : -up, 0);
    }
  }
  const geometry = new BufferGeometry();
  geometry.name = 'TesselObserverOctantGeometry';
  geometry.setAttribute('position', new Float32BufferAttribute(positions, 3));
  return geometry;
}

/** The node that a fragment of the atlas stands for. */
export function readAtlasNode(useWebGL: boolean): Node<'vec3'> {
  const texel = floor(
    useWebGL ? (expression('gl_FragCoord.xy', 'vec2') as unknown as Node<'vec2'>) : screenCoordinate,
  ).toVar();
  const tile = floor(texel.add(0.5).div(OCTANT_NODES)).toVar();
  return vec3(texel.sub(tile.mul(OCTANT_NODES)), tile.y.mul(TILES_IN_ROW).add(tile.x)).toVar();
}

const tileOrigin = (slice: Node<'float'>) => {
  const row = floor(slice.add(0.5).div(TILES_IN_ROW)).toVar();
  return vec2(slice.sub(row.mul(TILES_IN_ROW)), row)
    .mul(OCTANT_NODES)
    .toVar();
};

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
      const texel = ivec2(tileOrigin(sorted.z).add(sorted.xy)).toVar();
      return {
        geometry: readTexel(geometry, texel).toVar(),
        appearance: readTexel(appearance, texel).toVar(),
      };
    },
    /** Anywhere, given in voxels from the centre along each axis. */
    readPlace(place: Node<'vec3'>): ObserverState {
      const side = sign(place).toVar();
      const { sorted, rank }: AxisOrder = sortAxes(min(place.abs(), vec3(FARTHEST)));
      const node = sorted.add(0.5).toVar();
      const lower = floor(node.z).toVar();
      const above = fract(node.z).toVar();
      const [lowerTile, upperTile] = [tileOrigin(lower), tileOrigin(lower.add(1))];
      const filter = (texture: StoredTextureNode) => {
        const read = (tile: Node<'vec2'>) =>
          filterTexels(texture, tile.add(node.xy).add(0.5).div(vec2(WIDTH, HEIGHT)));
        return mix(read(lowerTile), read(upperTile), above).toVar();
      };
      const surface = filter(geometry);
      const look = filter(appearance);
      // Authority says whether there is detail, so it moves in whole voxels within a slice.
      const nearest = floor(node.xy.add(0.5)).toVar();
      const authority = (tile: Node<'vec2'>) => readTexel(appearance, ivec2(tile.add(nearest))).w;
      return {
        signedDistanceWorld: surface.x,
        surfaceNormal: unsortAxes(surface.yzw, rank).mul(side),
        appearance: vec4(look.xyz, mix(authority(lowerTile), authority(upperTile), above)),
      };
    },
  };
}
