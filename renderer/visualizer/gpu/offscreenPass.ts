import { positionGeometry, vec4 } from 'three/tsl';
import {
  type BufferGeometry,
  DoubleSide,
  Mesh,
  NoBlending,
  type Node,
  NodeMaterial,
  OrthographicCamera,
  PlaneGeometry,
  type RenderTarget,
  Scene,
  type WebGPURenderer,
} from 'three/webgpu';
import { queuePassCompilation } from './passCompilation';

/** A picture that the page computes between frames, for later shaders to read. */
export interface OffscreenPass {
  draw(renderer: WebGPURenderer, target: RenderTarget): void;
  /** Makes the shader ready; the target must be one whose contents don't matter yet. */
  compile(renderer: WebGPURenderer, target: RenderTarget): Promise<void>;
  dispose(): void;
}

/** A material that writes exactly what it computes: unlit, unblended, unclamped. */
export function createExactMaterial(name: string, outputNode: Node<'vec4'>): NodeMaterial {
  const material = new NodeMaterial();
  material.name = name;
  material.vertexNode = vec4(positionGeometry.xy, 0, 1);
  material.outputNode = outputNode;
  material.depthTest = material.depthWrite = material.toneMapped = material.lights = material.fog = false;
  material.blending = NoBlending;
  material.side = DoubleSide;
  return material;
}

/**
 * Draws a material over a flat geometry given in clip coordinates, by default the whole target. What the
 * geometry leaves out keeps what it held.
 */
export function createOffscreenPass(
  material: NodeMaterial,
  geometry: BufferGeometry = new PlaneGeometry(2, 2),
): OffscreenPass {
  const scene = new Scene();
  const camera = new OrthographicCamera(-1, 1, 1, -1, 0, 2);
  const mesh = new Mesh(geometry, material);
  mesh.position.z = -1;
  mesh.frustumCulled = false;
  scene.add(mesh);
  let isDisposed = false;

  function draw(renderer: WebGPURenderer, target: RenderTarget) {
    const previousTarget = renderer.getRenderTarget();
    const previousMrt = renderer.getMRT();
    const { autoClear } = renderer;
    try {
      renderer.autoClear = false;
      renderer.setRenderTarget(target);
      renderer.setMRT(null);
      renderer.render(scene, camera);
    } finally {
      renderer.autoClear = autoClear;
      renderer.setRenderTarget(previousTarget);
      renderer.setMRT(previousMrt);
    }
  }

  return {
    draw,
    async compile(renderer, target) {
      await queuePassCompilation(renderer, { scene, camera, target, isWanted: () => !isDisposed });
      // Drivers finish a shader when it first draws, which can take longer than a frame.
      if (!isDisposed) draw(renderer, target);
    },
    dispose() {
      isDisposed = true;
      material.dispose();
      geometry.dispose();
    },
  };
}
