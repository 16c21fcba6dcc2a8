/*
 * Measures the box a local preview is drawn in and works out the highest pixel ratio for a box of
 * that size. The hook starts from the window's size, takes the element's own box once mounted, and
 * measures again whenever the element or the window is resized. Sides that are zero, negative or
 * not finite are replaced before use, so the ratio is never divided by zero.
 */
import { type RefObject, useEffect } from 'react';
import { clamp } from '#engine';
import { useDistinctState } from '../../page/useDistinctState';

/** How large a local preview is drawn, in the page's pixels. */
interface PreviewViewport {
  readonly viewportWidth: number;
  readonly viewportHeight: number;
}

const DEFAULT_VIEWPORT: PreviewViewport = { viewportWidth: 2560, viewportHeight: 1440 };
const LARGEST_BACKING = { width: 3840, height: 2160 };
const LARGEST_PIXEL_RATIO = 2;
const SMALLEST_CHANGE_PX = 0.001;

const usable = (side: number, fallback: number) => (Number.isFinite(side) && side > 0 ? side : fallback);

/** Keeps a preview's picture within what a show can spare. */
export function resolvePreviewMaxPixelRatio({ viewportWidth, viewportHeight }: PreviewViewport): number {
  const width = usable(viewportWidth, DEFAULT_VIEWPORT.viewportWidth);
  const height = usable(viewportHeight, DEFAULT_VIEWPORT.viewportHeight);
  // The tighter side decides: 2560 by 1440 gives 1.5, while 1280 by 720 gives 3, which the clamp
  // cuts to 2.
  const largest = Math.min(LARGEST_BACKING.width / width, LARGEST_BACKING.height / height);
  return clamp(largest, 1, LARGEST_PIXEL_RATIO);
}

/**
 * The window's size is capped at 2560 by 1440; an element's own box isn't.
 */
const measureWindow = (): PreviewViewport => ({
  viewportWidth: Math.min(DEFAULT_VIEWPORT.viewportWidth, usable(innerWidth, DEFAULT_VIEWPORT.viewportWidth)),
  viewportHeight: Math.min(
    DEFAULT_VIEWPORT.viewportHeight,
    usable(innerHeight, DEFAULT_VIEWPORT.viewportHeight),
  ),
});

const areSame = (a: PreviewViewport, b: PreviewViewport) =>
  Math.abs(a.viewportWidth - b.viewportWidth) < SMALLEST_CHANGE_PX &&
  Math.abs(a.viewportHeight - b.viewportHeight) < SMALLEST_CHANGE_PX;

export function usePreviewViewport(elementRef: RefObject<HTMLElement | null>): PreviewViewport {
  const [viewport, setViewport] = useDistinctState<PreviewViewport>(measureWindow(), areSame);
  useEffect(() => {
    const measure = () => {
      const inWindow = measureWindow();
      // Without an element both sides become 0, which usable then replaces with the window's size.
      const { width = 0, height = 0 } = elementRef.current?.getBoundingClientRect() ?? {};
      setViewport({
        viewportWidth: usable(width, inWindow.viewportWidth),
        viewportHeight: usable(height, inWindow.viewportHeight),
      });
    };
    measure();
    const observer = new ResizeObserver(measure);
    if (elementRef.current) observer.observe(elementRef.current);
    window.addEventListener('resize', measure);
    return () => {
      observer.disconnect();
      window.removeEventListener('resize', measure);
    };
  }, [elementRef, setViewport]);
  return viewport;
}
