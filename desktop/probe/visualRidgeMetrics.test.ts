/*
 * Checks the bitmap analysis on small painted pictures whose figures can be worked out by hand.
 * Most are 10 by 10 pixels, which the default crop reduces to the 8 by 8 in the middle, so a place
 * in the crop is one less than in the picture.
 */
import { expect, test } from 'vitest';
import { analyzeVisualRidgeBitmap } from './visualRidgeMetrics';

type Color = readonly number[];

/** A picture of one colour, with single pixels of others. */
function paint(
  width: number,
  height: number,
  color: Color,
  pixels: readonly [x: number, y: number, Color][] = [],
) {
  // Four bytes a pixel, of which a colour fills the first three; the fourth stays 0 and isn't read
  // by the analysis.
  const bitmap = new Uint8Array(width * height * 4);
  for (let at = 0; at < bitmap.length; at += 4) bitmap.set(color, at);
  for (const [x, y, other] of pixels) bitmap.set(other, (y * width + x) * 4);
  return { bitmap, width, height };
}

test('what shines is told from what is washed out', () => {
  expect(analyzeVisualRidgeBitmap(paint(1, 1, [255, 255, 255]))).toMatchObject({
    sampleCount: 1,
    ridgeActivePixelShare: 1,
    gradientHotspotPixelCount: 0,
    morphologyClassification: 'broad-wash',
    fieldMorphologyClassification: 'broad-wash',
  });
  expect(analyzeVisualRidgeBitmap(paint(10, 10, [0, 0, 0]))).toMatchObject({
    cropX: 1,
    cropWidth: 8,
    morphologyClassification: 'blank',
    fieldSupportRoi: null,
    fieldMorphologyClassification: 'blank',
  });
});

test('one lit pixel says nothing of the picture, but much of the field', () => {
  // Pixel 5,5 is 4,4 in the crop, and a margin of 1 makes the region 3 by 3. Among 64 samples the
  // 95th percentile is the 61st, still black, so contrast is 0; among 9 it is the last, the lit
  // one.
  const picture = paint(10, 10, [0, 0, 0], [[5, 5, [0, 200, 255]]]);
  const metrics = analyzeVisualRidgeBitmap(picture)!;
  expect(metrics).toMatchObject({
    sampleCount: 64,
    ridgeActivePixelCount: 1,
    gradientHotspotPixelCount: 1,
    morphologyClassification: 'low-contrast',
    fieldSupportRoi: { x: 3, y: 3, width: 3, height: 3 },
    fieldRidgeActivePixelShare: 1 / 9,
    fieldRidgeContrastP95Median: 1,
    fieldMorphologyClassification: 'sparse-ridge',
  });
  // Reversing the channels changes neither their largest nor their smallest value, so every figure
  // must stay equal.
  const swapped = paint(10, 10, [0, 0, 0], [[5, 5, [255, 200, 0]]]);
  expect(analyzeVisualRidgeBitmap(swapped)).toEqual(metrics);
});

test('a fixed region is clipped, or refused as a whole', () => {
  const picture = paint(10, 10, [200, 20, 20]);
  const read = (fieldSupportRoi: object) => analyzeVisualRidgeBitmap({ ...picture, fieldSupportRoi })!;
  // Only 2 columns remain right of x 6, so the region has 4 samples. The share divides the 64
  // active pixels of the crop by these 4.
  expect(read({ x: 6, y: 0, width: 9, height: 2 })).toMatchObject({
    fieldSupportRoiSource: 'fixed-baseline',
    fieldSupportWidth: 2,
    fieldRidgeActivePixelShare: 16,
  });
  expect(read({ x: 8, y: 0, width: 1, height: 1 }).fieldSupportRoiSource).toBe('active-pixel-bounds');
  // 200 bytes for 100 pixels leave two for each, too few for a colour.
  expect(analyzeVisualRidgeBitmap({ ...picture, bitmap: new Uint8Array(200) })).toBeNull();
  expect(analyzeVisualRidgeBitmap({ ...picture, width: 0 })).toBeNull();
});
