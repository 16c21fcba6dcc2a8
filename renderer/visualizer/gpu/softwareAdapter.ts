import type { Renderer } from 'three/webgpu';

/** What the platform tells about the device a renderer draws with; absent on the other backend. */
type GpuBackend = {
  readonly device?: { readonly adapterInfo?: SoftwareAdapterClues | undefined } | null;
  readonly gl?: WebGL2RenderingContext | null;
};

type SoftwareAdapterClues = {
  readonly architecture?: string | undefined;
  readonly isFallbackAdapter?: boolean | undefined;
};

const SOFTWARE_GL = /swiftshader|llvmpipe|softpipe|software|basic render/i;

export function isSoftwareAdapter(info: SoftwareAdapterClues | null | undefined): boolean {
  return info?.isFallbackAdapter === true || info?.architecture === 'swiftshader';
}

function isSoftwareContext(gl: WebGL2RenderingContext): boolean {
  const info = gl.getExtension('WEBGL_debug_renderer_info');
  return SOFTWARE_GL.test(String(gl.getParameter(info?.UNMASKED_RENDERER_WEBGL ?? gl.RENDERER)));
}

/**
 * Whether an initialised renderer draws on the processor instead of a GPU. There, 32-bit float textures are
 * several times faster than half floats, and showing a finished picture costs as much as drawing it, so formats
 * and the way to the screen are chosen by this.
 */
export function isSoftwareRenderer(renderer: Renderer): boolean {
  const { device, gl } = renderer.backend as unknown as GpuBackend;
  if (device) return isSoftwareAdapter(device.adapterInfo);
  return gl ? isSoftwareContext(gl) : false;
}
