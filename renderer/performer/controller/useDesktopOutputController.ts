import { useEffect, useLayoutEffect, useState } from 'react';
import type { CameraIntentStore } from '#engine';
import { useControlsContext } from '../../state/controlsContext';
import type { AppMode } from '../status/performSupport';
import { createDesktopOutputController, type DesktopOutputController } from './desktopOutputController';

/** The main window's one output controller, for as long as the component is there. It causes no render by itself. */
export function useDesktopOutputController({
  appMode,
  previewCanvasId = null,
  cameraIntentStore,
}: {
  readonly appMode: AppMode;
  readonly previewCanvasId?: string | null;
  /** The first one given stays. */
  readonly cameraIntentStore: CameraIntentStore;
}): DesktopOutputController {
  const controlsStore = useControlsContext();
  const [controller] = useState(() => {
    const { output = null, platform = null } = globalThis.desktopApi ?? {};
    return createDesktopOutputController({
      controlsStore,
      cameraIntentStore,
      previewCanvasId,
      outputApi: output,
      platform,
    });
  });
  useEffect(() => controller.start(), [controller]);
  useLayoutEffect(() => controller.setAppMode(appMode), [controller, appMode]);
  return controller;
}
