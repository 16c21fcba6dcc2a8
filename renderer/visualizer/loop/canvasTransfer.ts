import type { OutputCompositorFrame } from './frameReceipt';

/** A finished frame that could not be handed to the output compositor. */
class OutputCompositorFrameError extends Error {
  override readonly name = 'OutputCompositorFrameError';
}

/** Copies a finished canvas into a bitmap and hands it over; the receiver then owns the bitmap. */
export async function transferCanvasToCompositor(
  canvas: HTMLCanvasElement | OffscreenCanvas,
  deliver: ((frame: OutputCompositorFrame) => void) | null | undefined,
): Promise<boolean> {
  if (typeof deliver !== 'function') return false;
  if (typeof globalThis.createImageBitmap !== 'function') {
    throw new OutputCompositorFrameError('This page cannot take snapshots of a canvas for the compositor');
  }
  const bitmap = await createImageBitmap(canvas, {
    colorSpaceConversion: 'none',
    premultiplyAlpha: 'premultiply',
  }).catch((cause) => {
    throw new OutputCompositorFrameError('The output canvas could not be copied to a bitmap', { cause });
  });
  if (!bitmap) throw new OutputCompositorFrameError('Copying the output canvas gave no bitmap');
  try {
    deliver({
      bitmap,
      width: Math.max(1, Math.round(bitmap.width)),
      height: Math.max(1, Math.round(bitmap.height)),
    });
  } catch (error) {
    bitmap.close();
    throw error;
  }
  return true;
}
