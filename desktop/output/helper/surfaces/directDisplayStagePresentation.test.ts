import { expect, test } from 'vitest';
import { resolveDirectDisplayStagePresentation } from './directDisplayStagePresentation';

const screen = {
  getAllDisplays: () => [
    { id: 1, bounds: { x: 0, y: 0, width: 1512, height: 982 }, scaleFactor: 2, label: 'Built-in' },
    { id: 2, bounds: { x: -1920.4, y: 10.6, width: 1920, height: 1080 }, scaleFactor: 1.5 },
    { id: 3, bounds: { x: 0, y: 0, width: 0, height: 0 }, scaleFactor: Number.NaN, label: '' },
    { id: 4, bounds: null },
  ],
};
const present = (displayId: number | null, enabled = true) =>
  resolveDirectDisplayStagePresentation(screen, { enabled, displayId });

test('the program has exactly the pixels of the screen it fills', () => {
  expect(present(1)).toEqual({
    displayId: 1,
    displayName: 'Built-in',
    windowBounds: { x: 0, y: 0, width: 1512, height: 982 },
    framebufferPixelRatio: 2,
    frameSize: { width: 3024, height: 1964 },
  });
  expect(present(2)).toMatchObject({
    displayName: null,
    windowBounds: { x: -1920, y: 11, width: 1920, height: 1080 },
    frameSize: { width: 2880, height: 1620 },
  });
  expect(present(3)).toMatchObject({ framebufferPixelRatio: 1, frameSize: { width: 1, height: 1 } });
});

test('no screen chosen, or one that is gone, has no presentation', () => {
  expect([present(1, false), present(null), present(9), present(4)]).toEqual([null, null, null, null]);
});
