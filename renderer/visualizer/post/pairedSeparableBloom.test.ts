import { expect, test } from 'vitest';
import { createPairedTaps, PAIRED_BLOOM_KERNEL_SIZES } from './pairedSeparableBloom';

test('one read takes in two texels, and a blur keeps nearly all light', () => {
  const [centre, ...others] = createPairedTaps(6);
  expect(centre!.weight).toBeCloseTo(0.19947, 5);
  expect(others.map(({ offset }) => offset.toFixed(4))).toEqual(['1.4073', '3.2942', '5.0000']);
  for (const size of PAIRED_BLOOM_KERNEL_SIZES) {
    const light = createPairedTaps(size).reduce(
      (sum, { offset, weight }) => sum + (offset ? 2 : 1) * weight,
      0,
    );
    expect(light).toBeGreaterThan(0.994);
    expect(light).toBeLessThan(1);
  }
});
