import { expect, test, vi } from 'vitest';
import { createVisualizerRenderer } from './createVisualizerRenderer';
import type { RendererInfo } from './rendererInfo';

test('without a GPU WebGL2 draws where its driver is the faster one, and nobody has to do without anything', async () => {
  vi.spyOn(navigator.gpu, 'requestAdapter').mockResolvedValue(null);
  const { getParameter } = WebGL2RenderingContext.prototype;
  vi.spyOn(WebGL2RenderingContext.prototype, 'getParameter').mockImplementation(function (
    this: WebGL2RenderingContext,
    name,
  ) {
    const isName = name === this.getExtension('WEBGL_debug_renderer_info')?.UNMASKED_RENDERER_WEBGL;
    return isName
      ? 'ANGLE (Mesa, llvmpipe (LLVM 15.0.6 256 bits), OpenGL ES 3.2)'
      : getParameter.call(this, name);
  });
  const canvas = document.createElement('canvas');
  const renderer = await createVisualizerRenderer({ canvas }, false);
  const { __tesselRendererInfo: info } = window as unknown as { __tesselRendererInfo: RendererInfo };
  expect(info).toMatchObject({ backendType: 'webgl', isFallback: false, error: null });
  await renderer.dispose();
});
