import { ClampToEdgeWrapping, Data3DTexture, DataUtils, FloatType, HalfFloatType, LinearFilter } from 'three';
import { FIELD_CACHE_HALF_EXTENT, FIELD_CACHE_VOXEL_SIZE, OCTANT_NODES } from './fieldCacheGrid';
import type { ObserverPresentation } from './observerSampler';

type Triple = readonly [number, number, number];

/** The observer at one point of the cavity, as the ray march sees it. */
interface ObserverPoint {
  readonly signedDistanceWorld: number;
  readonly surfaceNormal: Triple;
  readonly surfaceSupport: number;
  /** Linear colour of luminance 1. */
  readonly chromaticity: Triple;
  readonly fineDetailAuthority: number;
}

/** The numbers of one octant, four to a node, x fastest: what the textures of an `ObserverPresentation` hold. */
export interface ObserverOctant {
  readonly geometry: Float32Array;
  readonly appearance: Float32Array;
}

/**
 * Writes an observer down from a formula instead of from sound. `describe` is asked for points in cavity radii
 * from the centre, all coordinates positive: the other octants are its mirror images.
 */
export function describeObserverOctant(describe: (position: Triple) => ObserverPoint): ObserverOctant {
  const geometry = new Float32Array(4 * OCTANT_NODES ** 3);
  const appearance = new Float32Array(geometry.length);
  const place = (node: number) => (Math.max(node, 1) - 0.5) * FIELD_CACHE_VOXEL_SIZE;
  let at = 0;
  for (let z = 0; z < OCTANT_NODES; z++) {
    for (let y = 0; y < OCTANT_NODES; y++) {
      for (let x = 0; x < OCTANT_NODES; x++, at += 4) {
        const point = describe([place(x), place(y), place(z)]);
        const [nx, ny, nz] = point.surfaceNormal;
        const [r, g, b] = point.chromaticity.map((channel) => channel * point.surfaceSupport) as [
          number,
          number,
          number,
        ];
        geometry.set([point.signedDistanceWorld, x ? nx : -nx, y ? ny : -ny, z ? nz : -nz], at);
        appearance.set([r, g, b, point.fineDetailAuthority], at);
      }
    }
  }
  return { geometry, appearance };
}

/** Puts an octant into textures that `createCymaticObserverSampler` reads, on any backend. */
export function createOctantTextures(
  octant: ObserverOctant,
  type: typeof HalfFloatType | typeof FloatType = HalfFloatType,
): ObserverPresentation & { dispose(): void } {
  const upload = (values: Float32Array) => {
    const data = type === FloatType ? values : Uint16Array.from(values, DataUtils.toHalfFloat);
    const texture = new Data3DTexture(
      data as Float32Array<ArrayBuffer>,
      OCTANT_NODES,
      OCTANT_NODES,
      OCTANT_NODES,
    );
    texture.type = type;
    texture.minFilter = texture.magFilter = LinearFilter;
    texture.wrapS = texture.wrapT = texture.wrapR = ClampToEdgeWrapping;
    texture.needsUpdate = true;
    return texture;
  };
  const observerGeometryTexture = upload(octant.geometry);
  const observerAppearanceTexture = upload(octant.appearance);
  return {
    observerGeometryTexture,
    observerAppearanceTexture,
    dispose() {
      observerGeometryTexture.dispose();
      observerAppearanceTexture.dispose();
    },
  };
}

/** What `createCymaticObserverSampler` reads at a point given in cavity radii, in double precision. */
export function sampleObserverOctant({ geometry, appearance }: ObserverOctant, position: Triple) {
  const side = position.map(Math.sign) as [number, number, number];
  const cells = position.map((value) => {
    const node = (Math.abs(value) / FIELD_CACHE_HALF_EXTENT) * (OCTANT_NODES - 1) + 0.5;
    const clamped = Math.min(node, OCTANT_NODES - 1);
    const lower = Math.min(Math.floor(clamped), OCTANT_NODES - 2);
    return { lower, fraction: clamped - lower };
  });
  const read = (table: Float32Array) => {
    const sum: [number, number, number, number] = [0, 0, 0, 0];
    for (let corner = 0; corner < 8; corner++) {
      let weight = 1;
      let index = 0;
      for (const axis of [2, 1, 0]) {
        const upper = (corner >> axis) & 1;
        const { lower, fraction } = cells[axis]!;
        weight *= upper ? fraction : 1 - fraction;
        index = index * OCTANT_NODES + lower + upper;
      }
      for (let channel = 0; channel < 4; channel++) sum[channel]! += weight * table[4 * index + channel]!;
    }
    return sum;
  };
  const [signedDistanceWorld, nx, ny, nz] = read(geometry);
  const [r, g, b, localFineDetailAuthority] = read(appearance);
  const localSurfaceSupport = 0.2126 * r + 0.7152 * g + 0.0722 * b;
  const scale = 1 / Math.max(localSurfaceSupport, 1e-6);
  return {
    signedDistanceWorld,
    surfaceNormalWorld: [nx * side[0], ny * side[1], nz * side[2]] as const,
    localSurfaceSupport,
    localRadiance: localSurfaceSupport,
    localSpectralChromaticity: [r * scale, g * scale, b * scale] as const,
    localFineDetailAuthority,
  };
}
