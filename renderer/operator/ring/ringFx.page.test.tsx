/*
 * Checks the ring by what is on the page: a button is mounted inside the boundary, and the pixels
 * of the ring's canvas are read back until they match. Two alphas tell whether a ring is there,
 * and a change in the pixels tells whether it moves. The shared context is used to lose the GPU
 * and to see when the loop has stopped. The last test needs no page and walks the outline's
 * geometry.
 */
import { act } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { mount, remount } from '../../mount.fixture';
import { RingFxBoundary } from './RingFxBoundary';
import { outlineLength, outlinePoint } from './ringOutline';
import { ensureRingFxContext } from './ringRenderer';

// Puts `getContext` and `console.error` back, so that a refused WebGL context does not carry over
// into the next test.
afterEach(() => vi.restoreAllMocks());

const until = (check: () => void) => vi.waitFor(check, { timeout: 10_000 });
const root = () => document.querySelector<HTMLElement>('.ring-fx-root')!;
const readRing = () => {
  const canvas = document.querySelector<HTMLCanvasElement>('.ring-fx-canvas')!;
  const { width, height } = canvas;
  const { data } = canvas.getContext('2d')!.getImageData(0, 0, width, height);
  // Each pixel has four bytes, and the fourth is its alpha.
  const alphaAt = (x: number, y: number) => data[(Math.floor(y) * width + Math.floor(x)) * 4 + 3];
  // The top middle lies on the ring and the centre in its hole, so a drawn ring reads `[255, 0]`.
  return { pixels: data.join(), alphas: [alphaAt(width / 2, 0), alphaAt(width / 2, height / 2)] };
};
const flows = async () => {
  const before = readRing().pixels;
  await until(() => expect(readRing().pixels).not.toBe(before));
};
const pill = (paused = false, width = 120) => (
  <RingFxBoundary fallback="plain" paused={paused}>
    <button style={{ width, height: 32, borderRadius: 16 }} type="button">
      Go
    </button>
  </RingFxBoundary>
);
const show = async () => {
  const page = await mount(pill());
  // Waits for the ring's module inside `act`, so updates that follow from its loading are flushed
  // before the test goes on.
  await act(async () => void (await import('./RingFx')));
  return page;
};

test('a ring flows around its control, rests when paused, and comes back after the GPU has failed', async () => {
  const page = await show();
  await act(() => until(() => expect(readRing().alphas).toEqual([255, 0])));
  expect(root()).toBeVisible();
  expect(root().style.borderRadius).toBe('16px');
  await flows();

  const shared = ensureRingFxContext();
  const gpu = shared.gl.getExtension('WEBGL_lose_context')!;
  gpu.loseContext();
  // The loop must be at rest before the pixels are read: the last picture has to outlive the lost
  // context.
  await until(() => expect(shared.contextLost && shared.rafId === 0).toBe(true));
  expect(readRing().alphas).toEqual([255, 0]);
  gpu.restoreContext();
  await until(() => expect(shared.contextLost).toBe(false));
  await flows();

  await remount(page, pill(true));
  await until(() => expect(shared.rafId).toBe(0));
  expect(readRing().alphas).toEqual([255, 0]);
  await remount(page, pill());
  await flows();
});

test('a ring at rest is still there when its control grows', async () => {
  const page = await show();
  await act(() => until(() => expect(readRing().alphas).toEqual([255, 0])));
  await remount(page, pill(true));
  await until(() => expect(ensureRingFxContext().rafId).toBe(0));
  const { width } = document.querySelector<HTMLCanvasElement>('.ring-fx-canvas')!;
  // Resizing a canvas clears it, so a paused ring has to be painted once more to be seen at the
  // new width.
  await remount(page, pill(true, 180));
  await until(() =>
    expect(document.querySelector<HTMLCanvasElement>('.ring-fx-canvas')!.width).toBeGreaterThan(width),
  );
  await until(() => expect(readRing().alphas).toEqual([255, 0]));
});

test('a control stands there as it is where the metal can’t be drawn', async () => {
  const ask = vi.spyOn(OffscreenCanvas.prototype, 'getContext').mockReturnValue(null);
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const page = await show();
  expect(ask).toHaveBeenCalledWith('webgl', expect.anything());
  expect(page).toHaveTextContent('plain');
  expect(root()).toBeNull();
});

test.each(['pill', 'circle'] as const)('the way round a %s has no seam', (kind) => {
  const [width, height, radius] = kind === 'pill' ? [140, 40, 12] : [40, 40, 20];
  const length = outlineLength(width, height, radius, kind);
  const at = (arc: number) => outlinePoint(arc, width, height, radius, 1.5, 0, kind);
  // Starts before 0 and ends past the length, so the joint is crossed at both ends. Steps of 0.25
  // may move the point by hardly more than that.
  for (let arc = -5; arc < length + 5; arc += 0.25) {
    const [here, next] = [at(arc), at(arc + 0.25)];
    expect(Math.hypot(next.x - here.x, next.y - here.y)).toBeLessThan(0.26);
  }
});
