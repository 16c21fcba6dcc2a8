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
    window.addEventListener('pointermove', follow, { passive: true });
    return () => window.removeEventListener('pointermove', follow);
  }, [dockRef]);

  const readFocus = useCallback(
    () => setFocusInside(Boolean(dockRef.current?.querySelector(':focus-visible'))),
    [dockRef],
  );
  return { isPresent: isPointerInside || isFocusInside, readFocus };
}
