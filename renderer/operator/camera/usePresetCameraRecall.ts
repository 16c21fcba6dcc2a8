import { useEffect } from 'react';
import type { CameraPose } from '#engine';
import { useControlsContext } from '../../state/controlsContext';

/** Moves the camera to where a recalled preset had it. */
export function usePresetCameraRecall(reader: { applyPose(pose: CameraPose): void } | null): void {
  const store = useControlsContext();
  useEffect(() => {
    if (!reader) return;
    return store.subscribePresetRecall(({ camera }) => {
      if (camera) reader.applyPose(camera);
    });
  }, [store, reader]);
}
