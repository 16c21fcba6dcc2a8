/*
 * Toggles full screen through the desktop's window controls where they exist, else through the
 * document. The returned state isn't set by the toggle itself: it follows the desktop's
 * subscription and the document's `fullscreenchange`, so it also notices changes made elsewhere
 * and stays as it was when a request fails.
 */
import { type RefObject, useCallback, useEffect, useState } from 'react';
import { readKey } from '#shell/keyboard';
import { isTextEntryElement } from './isTextEntryElement';

const hasFullscreenElement = () => document.fullscreenElement !== null;

function readInitialFullscreenState(): boolean {
  // The desktop's answer counts even when it is false; the document is asked only where there is
  // none.
  return globalThis.desktopApi?.windowControls.getFullscreenState().fullscreen ?? hasFullscreenElement();
}

async function toggle(element: HTMLElement | null): Promise<void> {
  const windowControls = globalThis.desktopApi?.windowControls;
  if (windowControls) await windowControls.toggleFullscreen();
  else if (hasFullscreenElement()) await document.exitFullscreen();
  else await element?.requestFullscreen();
}

/**
 * Full screen, for a button and for the F key. In the desktop the whole window fills the screen; a page without
 * one fills it with this element.
 */
export function useFullscreenToggle(elementRef: RefObject<HTMLElement | null>) {
  const [isFullscreen, setFullscreen] = useState(readInitialFullscreenState);

  const toggleFullscreen = useCallback(() => {
    // Browsers reject a request that no user gesture led to; caught here, it leaves a warning and
    // not an unhandled rejection.
    toggle(elementRef.current).catch((error) => {
      console.warn('[Tessel window] Full screen could not be changed', error);
    });
  }, [elementRef]);

  useEffect(() => {
    const followDocument = () => setFullscreen(hasFullscreenElement());
    const followKeys = (event: KeyboardEvent) => {
      const { shiftKey, ctrlKey, metaKey, altKey } = event;
      if (readKey(event) !== 'f' || shiftKey || ctrlKey || metaKey || altKey) return;
      // An "f" typed into a field is text, and without a mounted element the key is left alone.
      if (!elementRef.current || isTextEntryElement(document.activeElement)) return;
      event.preventDefault();
      // A key held down would throw the window back and forth.
      if (!event.repeat) toggleFullscreen();
    };
    // Full screen may have changed between the first render and this effect, when nobody was
    // listening yet.
    setFullscreen(readInitialFullscreenState());
    const unsubscribe = globalThis.desktopApi?.windowControls.subscribeFullscreenState(({ fullscreen }) =>
      setFullscreen(fullscreen),
    );
    document.addEventListener('fullscreenchange', followDocument);
    document.addEventListener('keydown', followKeys);
    return () => {
      unsubscribe?.();
      document.removeEventListener('fullscreenchange', followDocument);
      document.removeEventListener('keydown', followKeys);
    };
  }, [elementRef, toggleFullscreen]);

  return { isFullscreen, toggleFullscreen };
}
