import { useEffect, useRef } from 'react';

/** Follows the pointer wherever it goes in the window, as a drag must, and hears when it is let go. */
export function useWindowPointer(onMove: (event: PointerEvent) => void, onRelease: () => void): void {
  const handlers = useRef({ onMove, onRelease });
  handlers.current = { onMove, onRelease };
  useEffect(() => {
    const move = (event: PointerEvent) => handlers.current.onMove(event);
    const release = () => handlers.current.onRelease();
    window.addEventListener('pointermove', move);
    window.addEventListener('pointerup', release);
    window.addEventListener('pointercancel', release);
    return () => {
      window.removeEventListener('pointermove', move);
      window.removeEventListener('pointerup', release);
      window.removeEventListener('pointercancel', release);
    };
  }, []);
}
