import {
  CAMERA_COMMAND_EVENT,
  CAMERA_VIEW_PRESETS,
  type CameraOrbitCommand,
  type CameraPose,
  isRecord,
  normalizeCameraIntent,
  normalizeCameraOrbitCommand,
  resolvePresetCameraPose,
} from '#engine';

/** What a camera command asks for: the automatic camera, one step along an orbit axis, or a pose. */
type CameraCommandDetail =
  | { readonly cameraReset: true }
  | { readonly cameraOrbit: CameraOrbitCommand }
  | { readonly cameraPose: CameraPose };

function describeIntent(record: Record<string, unknown>): Record<string, unknown> {
  const intent = normalizeCameraIntent(record.cameraIntent);
  if (!intent) return record;
  return intent.mode === 'explicit' ? { cameraPose: intent.pose } : { cameraReset: true };
}

function normalizeCameraCommandDetail(record: Record<string, unknown>): CameraCommandDetail | null {
  if (record.cameraReset === true) return { cameraReset: true };
  const cameraOrbit = normalizeCameraOrbitCommand(record.cameraOrbit);
  if (cameraOrbit) return { cameraOrbit };
  // Whoever applies a pose reads it tolerantly.
  if (isRecord(record.cameraPose)) return { cameraPose: record.cameraPose as unknown as CameraPose };
  const preset = Object.values(CAMERA_VIEW_PRESETS).find((name) => name === record.cameraViewPreset);
  return preset ? { cameraPose: resolvePresetCameraPose(preset) } : null;
}

/** Asks whoever moves the camera of this page's picture to move it. Null, and nothing said, when nothing is asked. */
export function dispatchCameraCommand(record: unknown = {}): CameraCommandDetail | null {
  if (typeof window === 'undefined' || !isRecord(record)) return null;
  const detail = normalizeCameraCommandDetail(describeIntent(record));
  if (detail) window.dispatchEvent(new CustomEvent(CAMERA_COMMAND_EVENT, { detail }));
  return detail;
}
