import { type RefObject, useCallback, useEffect, useState } from 'react';

/**
 * Whether the pointer or the keyboard is in the dock. The focus that a mouse leaves on what it clicked doesn't count:
 * nobody is there any more, and the controls would never fade.
 */
export function useDockPresence(dockRef: RefObject<HTMLElement | null>) {
  const [isPointerInside, setPointerInside] = useState(false);
  const [isFocusInside, setFocusInside] = useState(false);

  useEffect(() => {
    const follow = ({ target }: PointerEvent) =>
      setPointerInside(target instanceof Node && Boolean(dockRef.current?.contains(target)));
    // The dock is near the window's edge: the last move before the pointer leaves may well have been over it.
    const leave = () => setPointerInside(false);
    const page = document.documentElement;
    window.addEventListener('pointermove', follow, { passive: true });
    page.addEventListener('mouseleave', leave);
    return () => {
      window.removeEventListener('pointermove', follow);
      page.removeEventListener('mouseleave', leave);
    };
  }, [dockRef]);

  const readFocus = useCallback(
    () => setFocusInside(Boolean(dockRef.current?.querySelector(':focus-visible'))),
    [dockRef],
  );
  return { isPresent: isPointerInside || isFocusInside, readFocus };
}
