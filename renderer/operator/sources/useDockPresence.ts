import { type RefObject, useCallback, useEffect } from 'react';
import { useDistinctState } from '../../page/useDistinctState';

/**
 * Whether the pointer or the keyboard is in the dock. The focus that a mouse leaves on what it clicked doesn't count:
 * nobody is there any more, and the controls would never fade.
 */
export function useDockPresence(dockRef: RefObject<HTMLElement | null>) {
  const [isPointerInside, setPointerInside] = useDistinctState(false);
  const [isFocusInside, setFocusInside] = useDistinctState(false);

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
  }, [dockRef, setPointerInside]);

  const readFocus = useCallback(
    () => setFocusInside(Boolean(dockRef.current?.querySelector(':focus-visible'))),
    [dockRef, setFocusInside],
  );
  return { isPresent: isPointerInside || isFocusInside, readFocus };
}
