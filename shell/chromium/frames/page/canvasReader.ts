/**
 * Gives the pixels, red first, the top row first; the page waits only when they aren't drawn yet. Null when the GPU was
 * lost before.
 */
type CanvasReading = () => Uint8Array<ArrayBuffer> | null;
export type CanvasReader = (width: number, height: number) => CanvasReading;

/** Stands behind the pixels. Memory of a lost GPU reads as zeros, which would be a black picture. */
const END_MARK = new Uint8Array(4).fill(255);

/**
 * Reads a canvas that is drawn with WebGL2, stretched to any size, without making the page wait until the drawing is
 * done. There is memory for one reading, so the next one replaces it. The page's own settings stay as they are.
 */
export function createCanvasReader(gl: WebGL2RenderingContext): CanvasReader {
  const framebuffer = gl.createFramebuffer();
  const colours = gl.createRenderbuffer();
  const buffer = gl.createBuffer();
  let [width, height] = [0, 0];

  function resize(newWidth: number, newHeight: number) {
    [width, height] = [newWidth, newHeight];
    const bound = gl.getParameter(gl.RENDERBUFFER_BINDING);
    gl.bindRenderbuffer(gl.RENDERBUFFER, colours);
    gl.renderbufferStorage(gl.RENDERBUFFER, gl.RGBA8, width, height);
    gl.framebufferRenderbuffer(gl.DRAW_FRAMEBUFFER, gl.COLOR_ATTACHMENT0, gl.RENDERBUFFER, colours);
    gl.bindRenderbuffer(gl.RENDERBUFFER, bound);
    gl.bufferData(gl.PIXEL_PACK_BUFFER, 4 * width * height + END_MARK.length, gl.STREAM_READ);
    gl.bufferSubData(gl.PIXEL_PACK_BUFFER, 4 * width * height, END_MARK);
  }

  return (newWidth, newHeight) => {
    const drawn = gl.getParameter(gl.DRAW_FRAMEBUFFER_BINDING);
    const read = gl.getParameter(gl.READ_FRAMEBUFFER_BINDING);
    const packed = gl.getParameter(gl.PIXEL_PACK_BUFFER_BINDING);
    const isCut = gl.isEnabled(gl.SCISSOR_TEST);
    gl.bindFramebuffer(gl.DRAW_FRAMEBUFFER, framebuffer);
    gl.bindBuffer(gl.PIXEL_PACK_BUFFER, buffer);
    if (width !== newWidth || height !== newHeight) resize(newWidth, newHeight);
    if (isCut) gl.disable(gl.SCISSOR_TEST);
    gl.bindFramebuffer(gl.READ_FRAMEBUFFER, null);
    const { drawingBufferWidth: fromWidth, drawingBufferHeight: fromHeight } = gl;
    gl.blitFramebuffer(0, 0, fromWidth, fromHeight, 0, height, width, 0, gl.COLOR_BUFFER_BIT, gl.LINEAR);
    gl.bindFramebuffer(gl.READ_FRAMEBUFFER, framebuffer);
    gl.readPixels(0, 0, width, height, gl.RGBA, gl.UNSIGNED_BYTE, 0);
    if (isCut) gl.enable(gl.SCISSOR_TEST);
    gl.bindFramebuffer(gl.READ_FRAMEBUFFER, read);
    gl.bindFramebuffer(gl.DRAW_FRAMEBUFFER, drawn);
    gl.bindBuffer(gl.PIXEL_PACK_BUFFER, packed);

    return () => {
      const pixels = new Uint8Array(4 * newWidth * newHeight + END_MARK.length);
      const bound = gl.getParameter(gl.PIXEL_PACK_BUFFER_BINDING);
      gl.bindBuffer(gl.PIXEL_PACK_BUFFER, buffer);
      gl.getBufferSubData(gl.PIXEL_PACK_BUFFER, 0, pixels);
      gl.bindBuffer(gl.PIXEL_PACK_BUFFER, bound);
      return pixels.at(-1) === 0 ? null : pixels;
    };
  };
}
