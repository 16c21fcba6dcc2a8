import type { VirtualDisplay } from './virtualDisplay';

/** The share of the screen's middle that shines; an empty canvas is black, and words shine less than a picture. */
export function readLight(display: VirtualDisplay): number {
  const { width, height, bytes } = display.readPixels();
  let lit = 0;
  for (let y = Math.round(height * 0.3); y < height * 0.7; y += 2)
    for (let x = Math.round(width * 0.3); x < width * 0.7; x += 2)
      if (bytes[(y * width + x) * 4 + 1]! > 60) lit += 1;
  return lit / (width * height * 0.04);
}
