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
import type { StoredTextureNode } from '../gpu/gpuTable';
import { createExactMaterial, createOffscreenPass } from '../gpu/offscreenPass';
import { sortAxes, unsortAxes } from './axisOrder';
import { OCTANT_NODES } from './fieldCacheGrid';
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
export interface ObserverPresentationCache extends ObserverPresentation {
  /** Before anything else: how precisely this renderer's textures are best kept. */
  setType(type: ObserverTextureType): void;
  update(renderer: WebGPURenderer): void;
  compile(renderer: WebGPURenderer): Promise<void>;
  dispose(): void;
}

/** Nodes that one run of the compute shader presents: starting a run costs as much as writing one. */
const NODES_TOGETHER = 5;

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
  const kernel = Fn(() => {
    const index = int(instanceIndex).mul(NODES_TOGETHER);
    const row = index.div(OCTANT_NODES).toVar();
    const slice = row.div(OCTANT_NODES).toVar();
    const [first, y] = [index.sub(row.mul(OCTANT_NODES)).toVar(), row.sub(slice.mul(OCTANT_NODES)).toVar()];
    Loop({ start: int(0), end: int(NODES_TOGETHER), type: 'int' }, ({ i }) => {
      const node = vec3(first.add(i as Node<'int'>), y, slice).toVar();
      presentNode(state, node).forEach((value, plane) => {
        textureStore(textures[plane]!, uvec3(node), value).toWriteOnly();
      });
    });
  })()
    .compute(OCTANT_NODES ** 3 / NODES_TOGETHER, [256])
    .setName('TesselObserverPresentation');
  let isDisposed = false;
  return {
    observerGeometryTexture: textures[0],
    observerAppearanceTexture: textures[1],
    setType(type) {
      for (const texture of textures) texture.type = type;
    },
    update: (renderer) => {
      renderer.compute(kernel);
    },
    async compile(renderer) {
      await renderer.compileComputeAsync(kernel);
      if (!isDisposed) renderer.compute(kernel);
    },
    dispose() {
      isDisposed = true;
      kernel.dispose();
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
