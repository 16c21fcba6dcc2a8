import type { DrawFailure, ProgramMonitorRenderer } from './programMonitorPresenter';

/** Who may draw on a canvas: the last one to ask, once it is ready. */
interface Ownership {
  requested: object | null;
  configured: object | null;
}
const owners = new WeakMap<HTMLCanvasElement, Ownership>();

const SHADER = `
@group(0) @binding(0) var picture: texture_external;

@vertex fn cover(@builtin(vertex_index) index: u32) -> @builtin(position) vec4f {
  let corners = array(vec2f(-1, -1), vec2f(3, -1), vec2f(-1, 3));
  return vec4f(corners[index], 0, 1);
}

@fragment fn copy(@builtin(position) place: vec4f) -> @location(0) vec4f {
  return textureLoad(picture, vec2u(place.xy));
}`;

/** Copies video frames texel for texel onto a WebGPU canvas. */
export async function createProgramMonitorGpuRenderer(
  canvas: HTMLCanvasElement,
  onDeviceLost: () => void,
): Promise<ProgramMonitorRenderer> {
  const token = {};
  const ownership = owners.get(canvas) ?? { requested: null, configured: null };
  owners.set(canvas, ownership);
  ownership.requested = token;
  let device: GPUDevice | null = null;
  let context: GPUCanvasContext | null = null;
  let isDisposed = false;

  function dispose() {
    if (isDisposed) return;
    isDisposed = true;
    if (ownership.configured === token) {
      context?.unconfigure();
      ownership.configured = null;
    }
    if (ownership.requested === token) ownership.requested = null;
    if (!ownership.requested && !ownership.configured) owners.delete(canvas);
    device?.destroy();
  }
  const assertNewest = () => {
    if (ownership.requested !== token) throw new Error('Preview renderer initialization was superseded.');
  };

  async function prepare() {
    const adapter = await navigator.gpu?.requestAdapter();
    assertNewest();
    if (!adapter) throw new Error('WebGPU preview is unavailable.');
    const made = await adapter.requestDevice();
    device = made;
    assertNewest();
    const drawing = canvas.getContext('webgpu') as GPUCanvasContext | null;
    if (!drawing) throw new Error('WebGPU canvas is unavailable.');
    context = drawing;
    const format = navigator.gpu.getPreferredCanvasFormat();
    const module = made.createShaderModule({ code: SHADER });
    const pipeline = await made.createRenderPipelineAsync({
      layout: 'auto',
      vertex: { module },
      fragment: { module, targets: [{ format }] },
    });
    assertNewest();
    drawing.configure({ device: made, format, alphaMode: 'opaque', colorSpace: 'srgb' });
    ownership.configured = token;
    made.lost.then(() => {
      if (!isDisposed) onDeviceLost();
    });
    return { device: made, context: drawing, pipeline };
  }

  let gpu: Awaited<ReturnType<typeof prepare>>;
  try {
    gpu = await prepare();
  } catch (error) {
    dispose();
    throw error;
  }

  function submit(frame: VideoFrame) {
    const { device: own, pipeline } = gpu;
    const picture = own.importExternalTexture({ source: frame, colorSpace: 'srgb' });
    const encoder = own.createCommandEncoder();
    const pass = encoder.beginRenderPass({
      colorAttachments: [
        {
          view: gpu.context.getCurrentTexture().createView(),
          loadOp: 'clear',
          storeOp: 'store',
        },
      ],
    });
    pass.setPipeline(pipeline);
    const entries = [{ binding: 0, resource: picture }];
    pass.setBindGroup(0, own.createBindGroup({ layout: pipeline.getBindGroupLayout(0), entries }));
    pass.draw(3);
    pass.end();
    own.queue.submit([encoder.finish()]);
  }

  return {
    async draw({ image }, { width, height }) {
      if (isDisposed || ownership.configured !== token)
        throw new Error('Preview renderer no longer owns the canvas.');
      let isSubmitted = false;
      let isConfirmed = false;
      try {
        if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
        gpu.device.pushErrorScope('validation');
        let invalid: Promise<GPUError | null>;
        try {
          submit(image as VideoFrame);
          isSubmitted = true;
        } finally {
          invalid = gpu.device.popErrorScope();
        }
        await gpu.device.queue.onSubmittedWorkDone();
        isConfirmed = true;
        const error = await invalid;
        if (error) throw new Error(error.message);
      } catch (thrown) {
        const failure: DrawFailure = Object.assign(new Error((thrown as Error).message), {
          gpuReadUnconfirmed: isSubmitted && !isConfirmed,
        });
        throw failure;
      }
    },
    dispose,
  };
}
