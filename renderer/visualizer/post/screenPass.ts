import { attribute, mix, uniform, varying, vec2, vec4 } from 'three/tsl';
import {
  BufferAttribute,
  BufferGeometry,
  Mesh,
  NoBlending,
  type Node,
  NodeMaterial,
  OrthographicCamera,
  type Renderer,
  type RenderTarget,
  Vector4,
} from 'three/webgpu';
import { FULL_SCREEN, type ScreenBounds } from '../volume/screenBounds';

/** One shader drawn over a part of the screen, or of a target that stands for it. */
export type ScreenPass = {
  readonly render: (renderer: Renderer, target: RenderTarget | null, bounds?: Readonly<ScreenBounds>) => void;
  readonly dispose: () => void;
};

const bounds = uniform(new Vector4());
const place = mix(bounds.xy, bounds.zw, attribute<'vec3'>('position', 'vec3').xy);

/** Where a pass draws, from 0 to 1, the first row on top: what its inputs are read at. */
export const screenPassUv: Node<'vec2'> = varying(
  vec2(place.x.mul(0.5).add(0.5), place.y.mul(-0.5).add(0.5)),
);

const corners = new BufferGeometry();
corners.setAttribute(
  'position',
  new BufferAttribute(new Float32Array([0, 0, 0, 1, 0, 0, 0, 1, 0, 1, 1, 0]), 3),
);
corners.setIndex([0, 1, 2, 2, 1, 3]);
const camera = new OrthographicCamera();

/** `shade` gives the colour to write, as it is: nothing clamps, blends or converts it. */
export function createScreenPass(name: string, shade: Node<'vec4'> | Node<'vec2'>): ScreenPass {
  const material = new NodeMaterial();
  material.name = name;
  material.vertexNode = vec4(place, 0, 1);
  material.fragmentNode = shade;
  material.blending = NoBlending;
  material.depthTest = material.depthWrite = false;
  const quad = new Mesh(corners, material);
  quad.name = name;
  quad.frustumCulled = false;
  return {
    render(renderer, target, { minX, minY, maxX, maxY } = FULL_SCREEN) {
      bounds.value.set(minX, minY, maxX, maxY);
      renderer.setRenderTarget(target);
      renderer.render(quad, camera);
    },
    dispose: () => material.dispose(),
  };
}
