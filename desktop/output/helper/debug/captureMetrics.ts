/*
 * Decodes a PNG file and goes over its pixels once, gathering counts, the highest value and the
 * sums from which the ratio and the means are made.
 */
import { decodePng } from './pngImage';

/** How much of a picture a page shows, by a PNG file of it. */
export function measureCapture(file: Uint8Array) {
  const { width, height, pixels } = decodePng(file);
  const pixelCount = width * height;
  // Derived from the sizes: 16 bytes for 4 pixels make 4 channels.
  const channels = pixels.length / pixelCount;
  let [nonBlackPixelCount, nonOpaquePixelCount, maxRgb, rgbSum, alphaSum] = [0, 0, 0, 0, 0];
  for (let at = 0; at < pixels.length; at += channels) {
    const [red, green, blue] = [pixels[at]!, pixels[at + 1]!, pixels[at + 2]!];
    const alpha = channels === 4 ? pixels[at + 3]! : 255;
    const brightest = Math.max(red, green, blue);
    // A brightest channel of 0, 1 or 2 still counts as black.
    if (brightest > 2) nonBlackPixelCount++;
    if (alpha < 255) nonOpaquePixelCount++;
    maxRgb = Math.max(maxRgb, brightest);
    rgbSum += red + green + blue;
    alphaSum += alpha;
  }
  return {
    width,
    height,
    pixelCount,
    nonBlackPixelCount,
    nonBlackPixelRatio: nonBlackPixelCount / pixelCount,
    nonOpaquePixelCount,
    maxRgb,
    meanRgb: rgbSum / (3 * pixelCount),
    meanAlpha: alphaSum / pixelCount,
  };
}
