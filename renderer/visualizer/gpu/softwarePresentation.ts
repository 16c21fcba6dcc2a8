import { NearestFilter, RenderTarget, UnsignedByteType, Vector2, type WebGPURenderer } from 'three/webgpu';

/** How what a renderer draws gets from its output to the visible canvas. */
export type ScreenPath = {
  /** Called before a draw that ends on the screen. */
  readonly prepare: () => void;
  /** Called after it; settles in the very task in which the canvas holds the frame. Null: it does already. */
  readonly present: () => Promise<void> | null;
  readonly dispose: () => void;
};

/** A finished frame on its way from the device to the page. */
type FrameCopy = {
  readonly buffer: GPUBuffer;
  readonly width: number;
  readonly height: number;
  busy: boolean;
};

/** Rows of a copy begin at multiples of this many bytes. */
const ROW_ALIGNMENT = 256;

/** Puts raw pixels, first row on top, on a canvas of the same size. */
type PixelCanvas = {
  readonly draw: (
    pixels: Uint8ClampedArray<ArrayBuffer>,
    rowPixels: number,
    width: number,
    height: number,
  ) => void;
  readonly dispose: () => void;
};

function resizeCanvas(canvas: HTMLCanvasElement, width: number, height: number) {
  if (canvas.width !== width) canvas.width = width;
  if (canvas.height !== height) canvas.height = height;
}

/** By far the cheapest way, but only for opaque pixels: it takes others without their alpha multiplied in. */
function createOpaqueCanvas(canvas: HTMLCanvasElement): PixelCanvas | null {
  const context = canvas.getContext('2d', { alpha: false });
  return (
    context && {
      draw(pixels, rowPixels, width, height) {
        resizeCanvas(canvas, width, height);
        context.putImageData(new ImageData(pixels, rowPixels, height), 0, 0, 0, 0, width, height);
      },
      dispose() {},
    }
  );
}

function createTransparentCanvas(canvas: HTMLCanvasElement): PixelCanvas | null {
  const gl = canvas.getContext('webgl2', { antialias: false, depth: false });
  if (!gl) return null;
  const texture = gl.createTexture();
  const framebuffer = gl.createFramebuffer();
  let [width, height] = [0, 0];
  return {
    draw(pixels, rowPixels, newWidth, newHeight) {
      if (gl.isContextLost()) return;
      gl.bindTexture(gl.TEXTURE_2D, texture);
      if (width !== newWidth || height !== newHeight) {
        [width, height] = [newWidth, newHeight];
        gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA8, width, height, 0, gl.RGBA, gl.UNSIGNED_BYTE, null);
        gl.bindFramebuffer(gl.READ_FRAMEBUFFER, framebuffer);
        gl.framebufferTexture2D(gl.READ_FRAMEBUFFER, gl.COLOR_ATTACHMENT0, gl.TEXTURE_2D, texture, 0);
      }
      resizeCanvas(canvas, width, height);
      gl.pixelStorei(gl.UNPACK_ROW_LENGTH, rowPixels);
      gl.texSubImage2D(gl.TEXTURE_2D, 0, 0, 0, width, height, gl.RGBA, gl.UNSIGNED_BYTE, pixels);
      gl.bindFramebuffer(gl.READ_FRAMEBUFFER, framebuffer);
      gl.clear(gl.COLOR_BUFFER_BIT); // Copying alone doesn't tell the browser that the canvas has been drawn on.
      gl.blitFramebuffer(0, 0, width, height, 0, height, width, 0, gl.COLOR_BUFFER_BIT, gl.NEAREST);
    },
    dispose() {
      gl.deleteTexture(texture);
      gl.deleteFramebuffer(framebuffer);
    },
  };
}

/**
 * Shows what a renderer draws on a WebGPU device without a GPU. There, presenting a WebGPU canvas costs as much as a
 * whole picture, and a browser that composes its pages without a GPU shows none. So the renderer draws into a target
 * of its own, and each finished frame is copied to the visible canvas, which is many times faster and shows the same
 * pixels.
 */
export function createSoftwarePresentation(
  renderer: WebGPURenderer,
  canvas: HTMLCanvasElement,
  alpha: boolean,
): ScreenPath | null {
  const screen = alpha ? createTransparentCanvas(canvas) : createOpaqueCanvas(canvas);
  if (!screen) return null;
  const backend = renderer.backend as unknown as {
    device: GPUDevice;
    get(texture: unknown): { texture?: GPUTexture };
  };
  const target = new RenderTarget(1, 1, {
    type: UnsignedByteType,
    minFilter: NearestFilter,
    magFilter: NearestFilter,
    depthBuffer: false,
  });
  target.texture.name = 'Tessel.softwareScreen';
  renderer.setOutputRenderTarget(target);
  const size = new Vector2();
  let copies: FrameCopy[] = [];
  let newest = 0;
  let shown = 0;
  let disposed = false;

  function takeCopy(width: number, height: number): FrameCopy | null {
    const fits = (copy: FrameCopy) => copy.width === width && copy.height === height;
    for (const copy of copies) if (!(fits(copy) || copy.busy)) copy.buffer.destroy();
    copies = copies.filter((copy) => fits(copy) || copy.busy);
    const free = copies.find((copy) => fits(copy) && !copy.busy);
    if (free || copies.length > 2) return free ?? null;
    const bytes = Math.ceil((4 * width) / ROW_ALIGNMENT) * ROW_ALIGNMENT * height;
    const buffer = backend.device.createBuffer({
      size: bytes,
      usage: GPUBufferUsage.COPY_DST | GPUBufferUsage.MAP_READ,
    });
    const copy: FrameCopy = { buffer, width, height, busy: false };
    copies.push(copy);
    return copy;
  }

  return {
    /** Gives the target the size that the next frame is drawn at. */
    prepare() {
      const { width, height } = renderer.getDrawingBufferSize(size);
      if (target.width !== width || target.height !== height) target.setSize(width, height);
    },

    /** Sends the frame just drawn to the canvas, as soon as the device has finished it. */
    async present() {
      const { texture } = backend.get(target.texture);
      const { width, height } = target;
      const copy = !disposed && texture ? takeCopy(width, height) : null;
      if (!(copy && texture)) return;
      const bytesPerRow = copy.buffer.size / height;
      const encoder = backend.device.createCommandEncoder();
      encoder.copyTextureToBuffer({ texture }, { buffer: copy.buffer, bytesPerRow }, [width, height]);
      backend.device.queue.submit([encoder.finish()]);
      copy.busy = true;
      const frame = ++newest;
      try {
        await copy.buffer.mapAsync(GPUMapMode.READ);
      } catch {
        // The device is gone, which its own hooks report.
        copies = copies.filter((other) => other !== copy);
        return;
      }
      if (frame > shown && !disposed) {
        shown = frame;
        screen.draw(new Uint8ClampedArray(copy.buffer.getMappedRange()), bytesPerRow / 4, width, height);
      }
      copy.buffer.unmap();
      copy.busy = false;
    },

    dispose() {
      if (disposed) return;
      disposed = true;
      renderer.setOutputRenderTarget(null);
      target.dispose();
      for (const copy of copies) copy.buffer.destroy();
      screen.dispose();
    },
  };
}
