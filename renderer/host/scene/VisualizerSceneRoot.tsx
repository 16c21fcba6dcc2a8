import { useMemo, useRef, useState } from 'react';
import type { CameraIntentStore } from '#engine';
import { type ChromeVisibility, ChromeVisibilityContext } from '../chrome/chromeVisibility';
import { useChromeAutoHide } from '../chrome/useChromeAutoHide';
import { useFullscreenToggle } from '../chrome/useFullscreenToggle';
import { useControlsSelector } from '../controlsContext';
import type { ControlsStoreSnapshot } from '../controlsStore';
import { resolveSceneBackground } from './sceneBackground';
import './visualizerSceneRoot.css';

const selectBackground = ({ controlsState }: ControlsStoreSnapshot) => resolveSceneBackground(controlsState);

/** The picture, full window, and the interface over it. */
export function VisualizerSceneRoot({
  showUiInFullscreen = false,
}: {
  cameraIntentStore?: CameraIntentStore | null;
  showUiInFullscreen?: boolean;
  onShowUiInFullscreenChange?: ((value: boolean) => void) | null;
}) {
  const rootRef = useRef<HTMLDivElement>(null);
  const background = useControlsSelector(selectBackground);
  const { isFullscreen } = useFullscreenToggle(rootRef);
  const isUiShown = !isFullscreen || showUiInFullscreen;
  const isIdle = useChromeAutoHide({ enabled: isUiShown });
  const [isHeld, setChromeHold] = useState(false);
  const chromeHidden = isUiShown && isIdle && !isHeld;
  const visibility = useMemo<ChromeVisibility>(() => ({ chromeHidden, setChromeHold }), [chromeHidden]);
  return (
    <div
      className="scene-root"
      data-chrome-hidden={chromeHidden || undefined}
      ref={rootRef}
      style={{ background }}
    >
      {isUiShown && <ChromeVisibilityContext value={visibility}>{null}</ChromeVisibilityContext>}
    </div>
  );
}
