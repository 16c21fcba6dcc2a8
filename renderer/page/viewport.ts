import { useSyncExternalStore } from 'react';

const PHONE_MAX_WIDTH = 640;
const TABLET_PORTRAIT_MAX_WIDTH = 820;
const TABLET_MAX_WIDTH = 1024;

type ViewportClass = 'phone' | 'tablet-portrait' | 'tablet' | 'desktop';

export const isPhoneViewport = (width: number): boolean => width <= PHONE_MAX_WIDTH;

export function resolveViewportClass(width: number): ViewportClass {
  if (isPhoneViewport(width)) return 'phone';
  if (width <= TABLET_PORTRAIT_MAX_WIDTH) return 'tablet-portrait';
  return width <= TABLET_MAX_WIDTH ? 'tablet' : 'desktop';
}

function subscribeToResizes(listener: () => void): () => void {
  window.addEventListener('resize', listener);
  return () => window.removeEventListener('resize', listener);
}

/** What the mapping makes of the window's width: the component renders again only when that changes. */
export function useViewportWidth<Value extends string | number | boolean>(
  mapping: (width: number) => Value,
): Value {
  return useSyncExternalStore(
    subscribeToResizes,
    () => mapping(window.innerWidth),
    () => mapping(1440),
  );
}
