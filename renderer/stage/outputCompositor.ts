import type { OutputCompositorFrame } from '../visualizer/loop/frameReceipt';

const readLength = (value: number) => (Number.isFinite(value) ? Math.max(0, Math.round(value)) : 0);

/** Shows a finished frame on the canvas from which the window takes it. False, and the frame closed, when it can't. */
export function drawOutputCompositorFrame(
  canvas: HTMLCanvasElement | null,
  frame: Partial<OutputCompositorFrame> | null,
): boolean {
  const bitmap = frame?.bitmap;
  const width = readLength(Number(frame?.width));
  const height = readLength(Number(frame?.height));
  try {
    if (!canvas || !bitmap || !width || !height) return false;
    if (canvas.width !== width) canvas.width = width;
    if (canvas.height !== height) canvas.height = height;
    const context = canvas.getContext('bitmaprenderer', { alpha: true });
    context?.transferFromImageBitmap(bitmap);
    return context !== null;
  } finally {
    // Closing what was taken over does nothing.
    bitmap?.close();
  }
}
