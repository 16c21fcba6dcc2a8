import { useEffect, useRef } from 'react';

/** Scrolling over a field must never change it: a turn of the wheel takes the focus away from the element. */
export function useWheelBlur<Field extends HTMLElement>() {
  const ref = useRef<Field>(null);
  useEffect(() => {
    const element = ref.current;
    if (!element) return;
    const blur = () => element.blur();
    element.addEventListener('wheel', blur, { passive: true });
    return () => element.removeEventListener('wheel', blur);
  }, []);
  return ref;
}
