import { type RefObject, useMemo, useState } from 'react';
import type { ChromeVisibility } from './chromeVisibility';
import { useChromeAutoHide } from './useChromeAutoHide';
import { useFullscreenToggle } from './useFullscreenToggle';

/** Whether the interface lies over the picture: never unasked in full screen, and not while nobody moves. */
export function useSceneChrome({
  rootRef,
  isReady,
  showUiInFullscreen,
}: {
  rootRef: RefObject<HTMLElement | null>;
  /** Whether it is known what there is to be steered. */
  isReady: boolean;
  showUiInFullscreen: boolean;
}) {
  const { isFullscreen } = useFullscreenToggle(rootRef);
  const isAllowed = !isFullscreen || showUiInFullscreen;
  const isShown = isAllowed && isReady;
  const isIdle = useChromeAutoHide({ enabled: isShown || isFullscreen });

  const [isOverlayHeld, setChromeHold] = useState(false);
  const [isCameraHeld, setCameraHold] = useState(false);
  const [isDockOpen, setDockOpen] = useState(false);
  const chromeHidden = isShown && isIdle && !isOverlayHeld && !isCameraHeld && !isDockOpen;
  const visibility = useMemo<ChromeVisibility>(() => ({ chromeHidden, setChromeHold }), [chromeHidden]);

  return {
    isAllowed,
    isShown,
    visibility,
    isDockOpen,
    setDockOpen,
    setCameraHold,
    // Nothing but the picture is left in full screen: a resting pointer would stay in it.
    isPointerHidden: chromeHidden || (isIdle && !isShown),
  };
}
