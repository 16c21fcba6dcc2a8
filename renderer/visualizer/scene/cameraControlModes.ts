/** Who moves the camera of a scene: the user's orbit gestures, poses sent from elsewhere, or nobody here. */
export const CAMERA_CONTROL_MODES = {
  previewLocal: 'preview-local',
  externalSynced: 'external-synced',
  spatialSession: 'spatial-session',
} as const;
export type CameraControlMode = (typeof CAMERA_CONTROL_MODES)[keyof typeof CAMERA_CONTROL_MODES];
