import { useEffect } from 'react';
import { areCameraPosesNear, type CameraPose } from '#engine';
import { useDistinctState } from '../../page/useDistinctState';
import type { CameraPoseReader } from '../../visualizer/scene/cameraSync';

const PRESET_CAMERA_POLL_MS = 250;

/** Whether the view on the screen has left a saved one. Null for either: there is nothing to compare. */
export function useCameraMoved(reader: CameraPoseReader | null, saved: CameraPose | null) {
  const [moved, setMoved] = useDistinctState(false);
  useEffect(() => {
    if (!reader || !saved) return;
    const check = () => setMoved(!areCameraPosesNear(reader.readPose(), saved));
    check();
    const timer = setInterval(check, PRESET_CAMERA_POLL_MS);
    return () => {
      clearInterval(timer);
      setMoved(false);
    };
  }, [reader, saved, setMoved]);
  return { moved, forget: () => setMoved(false) };
}
