/*
 * Turns made-up screens into a window rectangle and a frame size, and checks when there is nothing
 * to show. Both go through one small helper that stands in for the configuration.
 */
import { expect, test } from 'vitest';
import type { DisplayRectangle, OutputDisplayRecord } from '#shared';
import { resolveDirectDisplayStagePresentation } from './directDisplayStagePresentation';

const display = (id: number, scaleFactor: number, bounds: DisplayRectangle): OutputDisplayRecord => ({
  id,
  label: `Screen ${id}`,
  bounds,
  workArea: bounds,
  scaleFactor,
  rotation: 0,
  internal: false,
});
const displays = [
  display(1, 2, { x: 0, y: 0, width: 1512, height: 982 }),
  display(2, 1.5, { x: -1920.4, y: 10.6, width: 1920, height: 1080 }),
];
const present = (displayId: number | null, enabled = true) =>
  resolveDirectDisplayStagePresentation(displays, { enabled, displayId });

test('the program has exactly the pixels of the screen it fills', () => {
  expect(present(1)).toEqual({
    displayId: 1,
    displayName: 'Screen 1',
    windowBounds: { x: 0, y: 0, width: 1512, height: 982 },
    framebufferPixelRatio: 2,
    frameSize: { width: 3024, height: 1964 },
  });
  // The window's place is rounded, -1920.4 to -1920 and 10.6 to 11, while the frame comes from the
  // bounds times the scale: 1920 × 1.5 = 2880 and 1080 × 1.5 = 1620.
  expect(present(2)).toMatchObject({
    windowBounds: { x: -1920, y: 11, width: 1920, height: 1080 },
    frameSize: { width: 2880, height: 1620 },
  });
});

test('no screen chosen, or one that is gone, has no presentation', () => {
  expect([present(1, false), present(null), present(9)]).toEqual([null, null, null]);
});
