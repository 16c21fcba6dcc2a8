import { useState } from 'react';
import { createCameraIntentStore } from '#engine';
import { SourcePicker } from '../operator/sources/SourcePicker';
import { useShowUiInFullscreenPreference } from '../page/useShowUiInFullscreenPreference';
import { VisualizerSceneRoot } from './scene/VisualizerSceneRoot';

/** The listener's view: the picture of the sound, and everything that steers it. */
export function MainView() {
  const [cameraIntentStore] = useState(createCameraIntentStore);
  const { showUiInFullscreen, setShowUiInFullscreen } = useShowUiInFullscreenPreference();
  return (
    <VisualizerSceneRoot
      allowUnsupportedShellUi
      cameraIntentStore={cameraIntentStore}
      controlsOverlay={<SourcePicker />}
      onShowUiInFullscreenChange={setShowUiInFullscreen}
      showCameraControlsWhileIdle
      showUiInFullscreen={showUiInFullscreen}
    />
  );
}
