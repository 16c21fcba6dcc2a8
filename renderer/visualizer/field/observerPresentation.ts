import { Fn, instanceIndex, int, Loop, mrt, property, textureStore, uvec3, vec3, vec4 } from 'three/tsl';
import {
  Box2,
  ClampToEdgeWrapping,
  Data3DTexture,
  FloatType,
  LinearFilter,
  type Node,
  Storage3DTexture,
  Vector2,
  Vector3,
  type WebGPURenderer,
} from 'three/webgpu';
import type { VolumeShape } from '#engine';
import { createUploadTable, type StoredTextureNode } from '../gpu/gpuTable';
import { createExactMaterial, createOffscreenPass } from '../gpu/offscreenPass';
import { sortAxes, unsortAxes } from './axisOrder';
import { FIELD_CACHE_VOXEL_SIZE, OCTANT_NODES } from './fieldCacheGrid';
import {
  createObserverReader,
  createObserverTarget,
  OBSERVER_PLANES,
  type ObserverTextureType,
  readAtlasNode,
} from './observerAtlas';
import type { ObserverPresentation } from './observerSampler';
import { evaluateSpectralPalette } from './spectralPalette';

/** The observer as the ray march reads it, made anew for each shown frame that has news. */
interface ObserverPresentationCache extends ObserverPresentation {
  /** Before anything else: how precisely this renderer's textures are best kept. */
  setType(type: ObserverTextureType): void;
  /** What no ray through the shape reads may stay as it was. */
  update(renderer: WebGPURenderer, shape: VolumeShape): void;
  compile(renderer: WebGPURenderer): Promise<void>;
  dispose(): void;
}

/** Nodes that one run of the compute shader presents: starting a run costs as much as writing one. */
const NODES_TOGETHER = 5;

/** The place nearest to the centre, in cavity radii along an axis, where a filtered read needs a node. */
const nearestPlace = (node: number) => Math.max(node - 1.5, 0) * FIELD_CACHE_VOXEL_SIZE;

/** Where rays end, in cavity radii. One that several pixels share passes the ball's rim by about a pixel. */
const FARTHEST_PLACE = 1.01;

/** The first nodes of all runs that rays through the cube need, those of the ball inside it before the others. */
function listRuns() {
  const ball: [number, number, number][] = [];
  const corners: typeof ball = [];
  const nodes = Array.from({ length: OCTANT_NODES }, (_, node) => node).filter(
    (node) => nearestPlace(node) < FARTHEST_PLACE,
  );
  const starts = nodes.filter((node) => node % NODES_TOGETHER === 0);
  for (const z of nodes) {
    for (const y of nodes) {
      for (const x of starts) {
        const isInBall = Math.hypot(...[x, y, z].map(nearestPlace)) < FARTHEST_PLACE;
        (isInBall ? ball : corners).push([x, y, z]);
      }
    }
  }
  return { runs: [...ball, ...corners], inBall: ball.length };
}

type ObserverTextures = readonly [StoredTextureNode, StoredTextureNode];

/** What the ray march sees at a node: (signed distance, normal) and (support × colour, fine detail authority). */
function presentNode(state: ObserverTextures, node: Node<'vec3'>): readonly [Node<'vec4'>, Node<'vec4'>] {
  const { sorted, rank } = sortAxes(node);
  const { geometry, appearance } = createObserverReader(state).readNode(sorted);
  return [
    vec4(geometry.x, unsortAxes(geometry.yzw, rank)),
    vec4(evaluateSpectralPalette(appearance.xy).mul(appearance.z), appearance.w),
  ];
}

export const createObserverPresentation = (
  state: ObserverTextures,
  useWebGL: boolean,
): ObserverPresentationCache =>
  useWebGL ? createCopiedPresentation(state) : createComputedPresentation(state);

function createComputedPresentation(state: ObserverTextures): ObserverPresentationCache {
  const textures = OBSERVER_PLANES.map((plane) => {
    const texture = new Storage3DTexture(OCTANT_NODES, OCTANT_NODES, OCTANT_NODES);
    texture.name = `TesselObserver-${plane}`;
    return texture;
  }) as [Storage3DTexture, Storage3DTexture];
  const { runs, inBall } = listRuns();
  const table = createUploadTable({ length: runs.length, useWebGL: false });
  runs.forEach((first, run) => {
    table.data.set(first, 4 * run);
  });
  const kernel = Fn(() => {
    const first = table.read(int(instanceIndex)).xyz.toVar();
    Loop({ start: int(0), end: int(NODES_TOGETHER), type: 'int' }, ({ i }) => {
      const node = first.add(vec3(i as unknown as Node<'float'>, 0, 0)).toVar();
      presentNode(state, node).forEach((value, plane) => {
        textureStore(textures[plane]!, uvec3(node), value).toWriteOnly();
      });
    });
  })()
    .compute(runs.length, [256])
    .setName('TesselObserverPresentation');
  let isDisposed = false;
  return {
    observerGeometryTexture: textures[0],
    observerAppearanceTexture: textures[1],
    setType(type) {
      for (const texture of textures) texture.type = type;
    },
    update(renderer, shape) {
      kernel.count = shape === 'sphere' ? inBall : runs.length;
      renderer.compute(kernel);
    },
    async compile(renderer) {
      await renderer.compileComputeAsync(kernel);
      if (!isDisposed) renderer.compute(kernel);
    },
    dispose() {
      isDisposed = true;
      kernel.dispose();
      table.dispose();
      for (const texture of textures) texture.dispose();
    },
  };
}

/** Without compute shaders, all slices are drawn one below the other at once and then copied into place. */
function createCopiedPresentation(state: ObserverTextures): ObserverPresentationCache {
  const textures = OBSERVER_PLANES.map((plane) => {
    const texture = new Data3DTexture(null, OCTANT_NODES, OCTANT_NODES, OCTANT_NODES);
    texture.name = `TesselObserver-${plane}`;
    texture.minFilter = texture.magFilter = LinearFilter;
    texture.wrapS = texture.wrapT = texture.wrapR = ClampToEdgeWrapping;
    return texture;
  }) as [Data3DTexture, Data3DTexture];
  const slices = createObserverTarget();
  const outputs = OBSERVER_PLANES.map((plane) => property('vec4', plane));
  const material = createExactMaterial(
    'TesselObserverPresentationMaterial',
    Fn(() => {
      presentNode(state, readAtlasNode(true)).forEach((value, plane) => {
        outputs[plane]!.assign(value);
      });
      return outputs[0]!;
    })(),
  );
  material.mrtNode = mrt(Object.fromEntries(OBSERVER_PLANES.map((plane, index) => [plane, outputs[index]!])));
  const pass = createOffscreenPass(material);
  const places = Array.from({ length: OCTANT_NODES }, (_, slice) => ({
    region: new Box2(
      new Vector2(0, slice * OCTANT_NODES),
      new Vector2(OCTANT_NODES, (slice + 1) * OCTANT_NODES),
    ),
    position: new Vector3(0, 0, slice),
  }));
  let isDisposed = false;
  function update(renderer: WebGPURenderer) {
    pass.draw(renderer, slices);
    textures.forEach((texture, plane) => {
      for (const { region, position } of places) {
        renderer.copyTextureToTexture(slices.textures[plane]!, texture, region, position);
      }
    });
  }

  return {
    observerGeometryTexture: textures[0],
    observerAppearanceTexture: textures[1],
    setType(type) {
      for (const texture of [...slices.textures, ...textures]) texture.type = type;
      for (const texture of textures) {
        const values = 4 * OCTANT_NODES ** 3;
        texture.image.data = type === FloatType ? new Float32Array(values) : new Uint16Array(values);
        texture.needsUpdate = true;
      }
    },
    update,
    async compile(renderer) {
      await pass.compile(renderer, slices);
      if (!isDisposed) update(renderer);
    },
    dispose() {
      isDisposed = true;
      pass.dispose();
      slices.dispose();
      for (const texture of textures) texture.dispose();
    },
  };
}
