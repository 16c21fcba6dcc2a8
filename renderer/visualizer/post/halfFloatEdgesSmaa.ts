import { smaa } from 'three/addons/tsl/display/SMAANode.js';
import { abs, Fn, float, If, sign, texture, uniform, varying, vec2, vec4 } from 'three/tsl';
import {
  type Node,
  type NodeMaterial,
  type Renderer,
  RGFormat,
  type Texture,
  type TextureNode,
  type UniformNode,
  Vector2,
} from 'three/webgpu';
import type { ScreenBounds } from '../volume/screenBounds';
import type { PostStage } from './postNodes';
import { createPostTarget, type PostFormats } from './postTargets';
import { createScreenPass, screenPassUv } from './screenPass';

/** What the library's node holds besides its public face; the version is pinned for this. */
type SmaaInternals = {
  readonly _invSize: UniformNode<'vec2'>;
  readonly _edgesTextureUniform: TextureNode;
  readonly _areaTextureUniform: TextureNode;
  readonly _searchTextureUniform: TextureNode;
  readonly _materialEdges: NodeMaterial;
  readonly _materialWeights: NodeMaterial;
  setup(builder: { getSharedContext: () => object }): unknown;
  dispose(): void;
};

/**
 * Morphological anti-aliasing: finds edges, works out how they cross each pixel, and blends neighbours accordingly.
 * The first two steps are the library's shaders; the last one is a colour for the pass that ends on the screen.
 */
export type HalfFloatEdgesSmaa = PostStage & {
  /** The anti-aliased picture at the pixel being drawn. */
  readonly blended: Node<'vec4'>;
  readonly render: (
    renderer: Renderer,
    width: number,
    height: number,
    bounds: Readonly<ScreenBounds>,
  ) => void;
};

/** Mixes a pixel with the neighbour across the edge that covers most of it. */
function blendNeighbour(color: Texture, weights: Texture, texelSize: Node<'vec2'>): Node<'vec4'> {
  const neighbours = varying(
    vec4(screenPassUv.x.add(texelSize.x), screenPassUv.y, screenPassUv.x, screenPassUv.y.add(texelSize.y)),
    'vTesselSmaaBlendNeighborUv',
  );
  return Fn(() => {
    const read = (uv: Node<'vec2'>) => texture<'vec4'>(color, uv).level(float(0));
    const weight = (uv: Node<'vec2'>) => texture<'vec4'>(weights, uv).level(float(0));
    const own = weight(screenPassUv).toVar();
    const right = weight(neighbours.xy).a.toVar();
    const below = weight(neighbours.zw).g.toVar();
    const result = read(screenPassUv).toVar();
    If(own.x.add(below).add(own.z).add(right).greaterThanEqual(1e-5), () => {
      const across = right.greaterThan(own.z).select(right, own.z.negate()).toVar();
      const down = below.greaterThan(own.x).select(below, own.x.negate()).toVar();
      const isAcross = abs(across).greaterThan(abs(down));
      const offset = isAcross.select(vec2(across, 0), vec2(0, down)).toVar();
      const other = read(screenPassUv.add(sign(offset).mul(texelSize)));
      result.assign(result.add(other.sub(result).mul(abs(offset.x.add(offset.y)))));
    });
    return result;
  })();
}

/** The library's two tables. They take a moment to load, so all pipelines of a page share the first ones. */
let tables: { readonly area: Texture; readonly search: Texture } | null = null;

export function createHalfFloatEdgesSmaa(input: Texture, formats: PostFormats): HalfFloatEdgesSmaa {
  const edges = createPostTarget('TesselSMAA.edges.rg16f', formats.weights, { format: RGFormat });
  const weights = createPostTarget('TesselSMAA.weights', formats.weights);
  const library = smaa(texture(input, screenPassUv)) as unknown as SmaaInternals;
  library._edgesTextureUniform.value = edges.texture;
  tables ??= { area: library._areaTextureUniform.value, search: library._searchTextureUniform.value };
  library._areaTextureUniform.value = tables.area;
  library._searchTextureUniform.value = tables.search;
  library.setup({ getSharedContext: () => ({}) });
  const edgesPass = createScreenPass('TesselSMAA_edges', library._materialEdges.fragmentNode as Node<'vec4'>);
  const weightsPass = createScreenPass(
    'TesselSMAA_weights',
    library._materialWeights.fragmentNode as Node<'vec4'>,
  );
  const texelSize = uniform(new Vector2());
  return {
    blended: blendNeighbour(input, weights.texture, texelSize),
    render(renderer, width, height, bounds) {
      texelSize.value.set(1 / width, 1 / height);
      library._invSize.value.copy(texelSize.value);
      edges.setSize(width, height);
      weights.setSize(width, height);
      edgesPass.render(renderer, edges, bounds);
      weightsPass.render(renderer, weights, bounds);
    },
    dispose() {
      edgesPass.dispose();
      weightsPass.dispose();
      edges.dispose();
      weights.dispose();
      library.dispose();
    },
  };
}
