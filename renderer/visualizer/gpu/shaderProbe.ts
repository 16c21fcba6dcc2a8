import { int, screenCoordinate } from 'three/tsl';
import { FloatType, type Node, NodeMaterial, QuadMesh, RenderTarget, WebGPURenderer } from 'three/webgpu';

/** Both ways in which a page may draw, each with a renderer of its own: for tests that compare them. */
export const PROBE_BACKENDS = [
  { backend: 'WebGPU', useWebGL: false },
  { backend: 'WebGL2', useWebGL: true },
] as const;

export async function createProbeRenderer(useWebGL: boolean) {
  const renderer = new WebGPURenderer({ forceWebGL: useWebGL });
  await renderer.init();
  return renderer;
}

/** Lets a shader compute `count` values of four floats each and brings them back. */
export async function readShaderValues(
  renderer: WebGPURenderer,
  count: number,
  compute: (index: Node<'int'>) => Node<'vec4'>,
): Promise<number[][]> {
  const width = Math.ceil(count / 16) * 16; // rows come back padded to 256 bytes
  const target = new RenderTarget(width, 1, { type: FloatType, depthBuffer: false });
  const material = new NodeMaterial();
  material.outputNode = compute(int(screenCoordinate.x));
  const quad = new QuadMesh(material);
  const previous = renderer.getRenderTarget();
  renderer.setRenderTarget(target);
  quad.render(renderer);
  renderer.setRenderTarget(previous);
  const values = (await renderer.readRenderTargetPixelsAsync(target, 0, 0, width, 1)) as Float32Array;
  target.dispose();
  material.dispose();
  return Array.from({ length: count }, (_, index) => [...values.subarray(4 * index, 4 * index + 4)]);
}
