// What a developer would look at in the stage's page, as functions that run there. They are sent as text, so each
// holds all that it needs.

/** The little of a page that they touch: this room knows no documents. */
interface PageCanvas {
  readonly width: number;
  readonly height: number;
  readonly clientWidth: number;
  readonly clientHeight: number;
}
interface Picture extends Pick<PageCanvas, 'width' | 'height'> {
  close(): void;
}
interface Drawing {
  globalCompositeOperation: string;
  drawImage(picture: Picture, x: number, y: number, width: number, height: number): void;
  getImageData(x: number, y: number, width: number, height: number): { readonly data: Uint8ClampedArray };
}
declare const document: {
  readonly readyState: string;
  readonly body: { readonly textContent: string } | null;
  querySelector(selector: string): PageCanvas | null;
};
declare const location: { readonly href: string };
declare const innerWidth: number;
declare const innerHeight: number;
declare const outerWidth: number;
declare const outerHeight: number;
declare const devicePixelRatio: number;
declare const createImageBitmap: (source: PageCanvas) => Promise<Picture>;
declare class OffscreenCanvas {
  constructor(width: number, height: number);
  /**
   * The alpha option must be true for a reading of transparency; without an alpha channel each
   * pixel would read as opaque.
   */
  getContext(kind: '2d', options: { alpha: boolean }): Drawing | null;
  getContext(kind: 'webgpu'): GpuCanvas | null;
  transferToImageBitmap(): Picture;
}

/** What the stage's page leaves for whoever looks. */
interface StageGlobals {
  /**
   * Each of these is optional, since a page may be looked at before it has set them; the readers
   * answer null in that case.
   */
  readonly __tesselRendererInfo?: unknown;
  readonly __tesselOutputStageState?: unknown;
  readonly __tesselPerfMetrics?: unknown;
  readonly __tesselAuditSnapshot?: { readonly audioDiagnostics?: unknown };
  readonly __tesselTestAudioSource?: { readonly status: unknown };
}

/**
 * Leaves the canvases alone, so it is the cheap choice for frequent readings. The time counts from
 * the page's own time origin and can't be set directly against a clock of another process.
 */
export function readStageClock() {
  const { __tesselTestAudioSource } = globalThis as StageGlobals;
  return { source: __tesselTestAudioSource?.status ?? null, clockTimeMs: performance.now() };
}

export function readStagePerfMetrics(): unknown {
  return (globalThis as StageGlobals).__tesselPerfMetrics ?? null;
}

/** The page's state, and how much of a picture its canvases show. */
export async function readStageState() {
  const page = globalThis as StageGlobals;

  // Takes a still picture of the canvas, draws it into a small one and counts over that. It
  // answers null without a canvas and an error text when a step fails, so one bad canvas doesn't
  // cost the rest of the state. It is nested because the outer function travels as text and can't
  // reach a helper beside it.
  async function measure(canvas: PageCanvas | null) {
    if (!canvas) return null;
    let picture: Picture | null = null;
    try {
      picture = await createImageBitmap(canvas);
      const [width, height] = [picture.width, picture.height];
      // Each side is capped on its own, so 1920 by 1080 shrinks to 64 by 64, or 4096 pixels, while
      // 8 by 4 stays as it is. The counts below are of this sample; only width and height speak of
      // the whole picture.
      const sampleWidth = Math.min(64, width);
      const sampleHeight = Math.min(64, height);
      const drawing = new OffscreenCanvas(sampleWidth, sampleHeight).getContext('2d', { alpha: true });
      if (!drawing) return { error: '2D alpha probe context is unavailable.' };
      // Puts the picture's pixels in place as they are, alpha included, instead of blending them
      // with what is there.
      drawing.globalCompositeOperation = 'copy';
      drawing.drawImage(picture, 0, 0, sampleWidth, sampleHeight);
      const { data } = drawing.getImageData(0, 0, sampleWidth, sampleHeight);
      // The data holds four bytes for each pixel: red, green, blue and alpha.
      const pixelCount = data.length / 4;
      const metrics = {
        width,
        height,
        sampleWidth,
        sampleHeight,
        pixelCount,
        nonZeroAlphaPixelCount: 0,
        nonOpaquePixelCount: 0,
        nonBlackPixelCount: 0,
        nonBlackTransparentPixelCount: 0,
        maxAlpha: 0,
        meanAlpha: 0,
      };
      for (let index = 0; index < data.length; index += 4) {
        const alpha = data[index + 3]!;
        // The same limit for black as in measureCapture, so that both counts can be compared.
        const isLit = Math.max(data[index]!, data[index + 1]!, data[index + 2]!) > 2;
        if (alpha > 0) metrics.nonZeroAlphaPixelCount++;
        if (alpha < 255) metrics.nonOpaquePixelCount++;
        if (isLit) metrics.nonBlackPixelCount++;
        if (isLit && alpha < 255) metrics.nonBlackTransparentPixelCount++;
        metrics.maxAlpha = Math.max(metrics.maxAlpha, alpha);
        // Each pixel adds its share, so the mean is complete when the loop ends: 16 of 32 pixels
        // at 255 add up to 127.5.
        metrics.meanAlpha += alpha / pixelCount;
      }
      return metrics;
    } catch (error) {
      return { error: String(error) };
    } finally {
      // A bitmap holds its memory until it is closed; this also runs after the early return and
      // after an error.
      picture?.close();
    }
  }

  // Width and height are the canvas's own pixels, the client sizes its layout on the page; they
  // differ where the canvas is scaled.
  const describe = (canvas: PageCanvas | null) =>
    canvas && {
      width: canvas.width,
      height: canvas.height,
      clientWidth: canvas.clientWidth,
      clientHeight: canvas.clientHeight,
    };
  // The first canvas of the document, whichever it is. If the compositor's canvas comes first,
  // both descriptions are of the same one.
  const canvas = document.querySelector('canvas');
  const compositorCanvas = document.querySelector('[data-testid="windows-output-compositor-canvas"]');
  return {
    href: location.href,
    readyState: document.readyState,
    viewport: { innerWidth, innerHeight, outerWidth, outerHeight, devicePixelRatio },
    rendererInfo: page.__tesselRendererInfo ?? null,
    stageState: page.__tesselOutputStageState ?? null,
    performanceMetrics: page.__tesselPerfMetrics ?? null,
    audioDiagnostics: page.__tesselAuditSnapshot?.audioDiagnostics ?? null,
    testAudioSource: page.__tesselTestAudioSource?.status ?? null,
    canvas: describe(canvas),
    compositorCanvas: describe(compositorCanvas),
    canvasVisualMetrics: await measure(canvas),
    compositorCanvasVisualMetrics: await measure(compositorCanvas),
    bodyText: document.body?.textContent.trim() ?? '',
  };
}

interface GpuDevice {
  readonly queue: { submit(commands: readonly unknown[]): void };
  createCommandEncoder(): { beginRenderPass(pass: object): { end(): void }; finish(): unknown };
  destroy(): void;
}
interface GpuCanvas {
  configure(options: object): void;
  unconfigure(): void;
  getCurrentTexture(): { createView(): unknown };
}

/** Which colours come back from a half-transparent canvas, in either of its alpha modes. */
export async function probeStageAlpha() {
  const { gpu } = (globalThis as { navigator?: object }).navigator as {
    gpu?: {
      requestAdapter(): Promise<{ requestDevice(): Promise<GpuDevice> } | null>;
      getPreferredCanvasFormat(): string;
    };
  };
  // Declared outside the try so that the finally can destroy it on whichever way the probe ends;
  // it stays null when there is no adapter.
  let device: GpuDevice | null = null;
  try {
    if (!gpu) return { error: 'WebGPU ImageBitmap alpha probing is unavailable.' };
    const adapter = await gpu.requestAdapter();
    if (!adapter) return { error: 'WebGPU alpha probe adapter is unavailable.' };
    device = await adapter.requestDevice();
    const canvas = new OffscreenCanvas(4, 4);
    const context = canvas.getContext('webgpu');
    if (!context) return { error: 'WebGPU alpha probe canvas is unavailable.' };
    const answer: Record<string, { rgba: number[] }> = {};
    // Both modes use the same canvas in turn, so each round configures it, draws, reads and
    // unconfigures it before the next.
    for (const alphaMode of ['premultiplied', 'opaque']) {
      context.configure({ device, format: gpu.getPreferredCanvasFormat(), alphaMode });
      const encoder = device.createCommandEncoder();
      // The three colours differ, so an exchange of channels would show in the answer. The alpha
      // is what sets the modes apart: about 128 comes back from the first and 255 from the second.
      const clearValue = { r: 0.25, g: 0.5, b: 0.75, a: 0.5 };
      const view = context.getCurrentTexture().createView();
      const colorAttachments = [{ view, clearValue, loadOp: 'clear', storeOp: 'store' }];
      // Nothing is drawn in this pass: loadOp 'clear' alone fills the texture with the colour.
      encoder.beginRenderPass({ colorAttachments }).end();
      // Has to come before the transfer below, which takes the canvas's picture as the submitted
      // work leaves it.
      device.queue.submit([encoder.finish()]);
      // Copied, it would be empty where a browser composes without a GPU.
      const picture = canvas.transferToImageBitmap();
      const drawing = new OffscreenCanvas(1, 1).getContext('2d', { alpha: true });
      if (!drawing) return { error: 'WebGPU alpha probe readback is unavailable.' };
      drawing.globalCompositeOperation = 'copy';
      // The whole picture has one colour, so shrinking 4 by 4 pixels to a single one loses
      // nothing.
      drawing.drawImage(picture, 0, 0, 1, 1);
      // Spread into a plain array of four numbers, which travels as data more simply than a typed
      // array.
      answer[alphaMode] = { rgba: [...drawing.getImageData(0, 0, 1, 1).data] };
      picture.close();
      context.unconfigure();
    }
    return answer;
  } catch (error) {
    return { error: String(error) };
  } finally {
    device?.destroy();
  }
}
