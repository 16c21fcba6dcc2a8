import { useEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react';
import {
  AUTOMATIC_CAMERA_INTENT,
  type CameraIntent,
  type CameraIntentStore,
  type CameraPose,
  type CameraViewPreset,
  createCameraIntentStore,
  DEFAULT_ACTIVE_CAMERA_POSE,
  matchCameraViewPreset,
  resolveCameraIntentPose,
} from '#engine';
import {
  type CameraIntentActions,
  type CameraIntentSink,
  createCameraIntentActions,
} from './cameraIntentActions';

/** What a surface may do with the page's camera intent, and the pose that follows from it. */
export interface CameraIntentHandle extends CameraIntentActions {
  readonly intent: CameraIntent;
  readonly desiredCameraPose: CameraPose;
  readonly selectedPreset: CameraViewPreset | null;
  /** Rises when the pose is to be applied again though it hasn't changed. */
  readonly resetNonce: number;
}

/** Turns chosen views into the page's camera intent. When the music stops, the camera finds its own view again. */
export function useCameraIntent({
  active = false,
  enabled = true,
  intentStore,
  activePose = DEFAULT_ACTIVE_CAMERA_POSE,
  distanceScale = 1,
  onCommand,
}: {
  /** Whether sound moves the picture. */
  active?: boolean;
  /** Whether this surface owns the camera now. */
  enabled?: boolean;
  /** The first one given stays. */
  intentStore?: CameraIntentStore | null;
  activePose?: CameraPose;
  distanceScale?: number;
  onCommand?: CameraIntentSink | null;
} = {}): CameraIntentHandle {
  const [store] = useState(() => intentStore ?? createCameraIntentStore());
  const { intent, resetNonce } = useSyncExternalStore(store.subscribe, store.getSnapshot, store.getSnapshot);
  const sinkRef = useRef(onCommand);
  const previousRef = useRef({ active, enabled });

  useEffect(() => {
    sinkRef.current = onCommand;
  }, [onCommand]);

  useEffect(() => {
    const previous = previousRef.current;
    previousRef.current = { active, enabled };
    if (previous.enabled && enabled && previous.active && !active) store.setIntent(AUTOMATIC_CAMERA_INTENT);
  }, [store, active, enabled]);

  const operations = useMemo(
    () => createCameraIntentActions({ store, distanceScale, readSink: () => sinkRef.current }),
    [store, distanceScale],
  );

  return useMemo(() => {
    const desiredCameraPose = resolveCameraIntentPose({ intent, active }, { activePose, distanceScale });
    const selectedPreset = matchCameraViewPreset(desiredCameraPose);
    return { intent, desiredCameraPose, selectedPreset, resetNonce, ...operations };
  }, [intent, resetNonce, active, activePose, distanceScale, operations]);
}
