import {
  AUTOMATIC_CAMERA_INTENT,
  type CameraIntent,
  type CameraIntentStore,
  normalizeCameraIntent,
  resolvePresetCameraPose,
  scaleCameraPoseDistance,
} from '#engine';

/** Hears of every change that is meant for another camera too. */
export type CameraIntentSink = (command: { readonly cameraIntent: CameraIntent }) => unknown;

/** What a surface may do with a camera intent. */
export interface CameraIntentActions {
  /** What the sink answers, or else the pose; null for an invalid one. */
  selectPose(pose: unknown, options?: { dispatch?: boolean; reapply?: boolean }): unknown;
  selectPreset(preset: unknown): unknown;
  /** Remembers where the user has turned the camera to. */
  recordCameraPose(pose: unknown): unknown;
  clearIntent(options?: { dispatch?: boolean; reapply?: boolean }): unknown;
  /** Back to the automatic camera, wherever the user has turned the view since. */
  resetCamera(): unknown;
}

export function createCameraIntentActions({
  store,
  distanceScale = 1,
  readSink,
}: {
  store: CameraIntentStore;
  distanceScale?: number;
  readSink: () => CameraIntentSink | null | undefined;
}): CameraIntentActions {
  const tellSink = () => readSink()?.({ cameraIntent: store.getSnapshot().intent }) ?? null;
  const selectPose: CameraIntentActions['selectPose'] = (pose, { dispatch = true, reapply = true } = {}) => {
    const chosen = normalizeCameraIntent({ mode: 'explicit', pose });
    if (!chosen) return null;
    store.setIntent(chosen, { reapply });
    return (dispatch ? tellSink() : null) ?? pose;
  };
  const clearIntent: CameraIntentActions['clearIntent'] = ({ dispatch = false, reapply = false } = {}) => {
    store.setIntent(AUTOMATIC_CAMERA_INTENT, { reapply });
    return dispatch ? tellSink() : null;
  };
  return {
    selectPose,
    selectPreset: (preset) =>
      selectPose(scaleCameraPoseDistance(resolvePresetCameraPose(preset), distanceScale)),
    recordCameraPose: (pose) => selectPose(pose, { dispatch: false, reapply: false }),
    clearIntent,
    resetCamera: () => clearIntent({ dispatch: true, reapply: true }),
  };
}
