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
  normalizeCameraIntent,
  resolveCameraIntentPose,
  resolvePresetCameraPose,
  scaleCameraPoseDistance,
} from '#engine';

/** Hears of every change that is meant for another camera too. */
export type CameraIntentSink = (command: { readonly cameraIntent: CameraIntent }) => unknown;

/** What a surface may do with the page's camera intent, and the pose that follows from it. */
export interface CameraIntentHandle {
  readonly intent: CameraIntent;
  readonly desiredCameraPose: CameraPose;
  readonly selectedPreset: CameraViewPreset | null;
  /** Rises when the pose is to be applied again though it hasn't changed. */
  readonly resetNonce: number;
  /** What the sink answers, or else the pose; null for an invalid one. */
  selectPose(pose: unknown, options?: { dispatch?: boolean; reapply?: boolean }): unknown;
  selectPreset(preset: unknown): unknown;
  /** Remembers where the user has turned the camera to. */
  recordCameraPose(pose: unknown): unknown;
  clearIntent(options?: { dispatch?: boolean; reapply?: boolean }): unknown;
  /** Back to the automatic camera, wherever the user has turned the view since. */
  resetCamera(): unknown;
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

  const operations = useMemo(() => {
    const tellSink = () => sinkRef.current?.({ cameraIntent: store.getSnapshot().intent }) ?? null;
    const selectPose: CameraIntentHandle['selectPose'] = (pose, { dispatch = true, reapply = true } = {}) => {
      const chosen = normalizeCameraIntent({ mode: 'explicit', pose });
      if (!chosen) return null;
      store.setIntent(chosen, { reapply });
      return (dispatch ? tellSink() : null) ?? pose;
    };
    const clearIntent: CameraIntentHandle['clearIntent'] = ({ dispatch = false, reapply = false } = {}) => {
      store.setIntent(AUTOMATIC_CAMERA_INTENT, { reapply });
      return dispatch ? tellSink() : null;
    };
    return {
      selectPose,
      selectPreset: (preset: unknown) =>
        selectPose(scaleCameraPoseDistance(resolvePresetCameraPose(preset), distanceScale)),
      recordCameraPose: (pose: unknown) => selectPose(pose, { dispatch: false, reapply: false }),
      clearIntent,
      resetCamera: () => clearIntent({ dispatch: true, reapply: true }),
    };
  }, [store, distanceScale]);

  return useMemo(() => {
    const desiredCameraPose = resolveCameraIntentPose({ intent, active }, { activePose, distanceScale });
    const selectedPreset = matchCameraViewPreset(desiredCameraPose);
    return { intent, desiredCameraPose, selectedPreset, resetNonce, ...operations };
  }, [intent, resetNonce, active, activePose, distanceScale, operations]);
}
