import { type RefObject, useLayoutEffect, useRef, useState } from 'react';

/** Where something floats in the window: fixed offsets, in pixels or other CSS lengths. */
export interface FloatingPlacement {
  readonly side: 'above' | 'below';
  readonly style: Readonly<Record<string, string | number>>;
}

/** Keeps a floating element beside its anchor, whatever moves or changes its size; null until there is a place. */
export function useFloatingPlacement(
  isOpen: boolean,
  anchorRef: RefObject<HTMLElement | null>,
  place: (anchor: HTMLElement) => FloatingPlacement,
): FloatingPlacement | null {
  const [placement, setPlacement] = useState<FloatingPlacement | null>(null);
  const placeRef = useRef(place);
  placeRef.current = place;
  useLayoutEffect(() => {
    const anchor = anchorRef.current;
    if (!isOpen || !anchor) {
      setPlacement(null);
      return;
    }
    const update = () => {
      const next = placeRef.current(anchor);
      setPlacement((current) => (JSON.stringify(current) === JSON.stringify(next) ? current : next));
    };
    update();
    // What stands beside the anchor pushes it around without a word to it.
    const neighbours = anchor.parentElement ? [anchor.parentElement, ...anchor.parentElement.children] : [];
    const sizes = new ResizeObserver(update);
    for (const element of new Set([anchor, ...neighbours])) sizes.observe(element);
    window.addEventListener('resize', update);
    window.addEventListener('scroll', update, true);
    return () => {
      sizes.disconnect();
      window.removeEventListener('resize', update);
      window.removeEventListener('scroll', update, true);
    };
  }, [isOpen, anchorRef]);
  return placement;
}
