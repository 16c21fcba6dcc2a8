import { isRecord } from '../contracts/fieldChecks';
import { type CameraOrbitCommand, cameraPoseToOrbit, normalizeCameraOrbitCommand } from './cameraOrbit';
import { type CameraPose, normalizeCameraPose } from './cameraPose';
import { CAMERA_VIEW_PRESETS, normalizeCameraPresetName, resolvePresetCameraPose } from './cameraPresets';

/** The window event by which anything in a page asks the camera to move. */
export const CAMERA_COMMAND_EVENT = '__tessel-camera-command';
/** The window event that tells a page where the camera has gone. */
export const CAMERA_FEEDBACK_EVENT = '__tessel-camera-feedback';

/** What a camera command asks for, whatever form it came in. */
type ResolvedCameraCommand =
  | { readonly cameraReset: true; readonly cameraOrbit?: never; readonly cameraPose?: never }
  | { readonly cameraOrbit: CameraOrbitCommand; readonly cameraReset?: never; readonly cameraPose?: never }
  | { readonly cameraPose: CameraPose; readonly cameraReset?: never; readonly cameraOrbit?: never };

export function createCameraPresetCommand(preset: unknown): { cameraPose: CameraPose } {
  return { cameraPose: resolvePresetCameraPose(normalizeCameraPresetName(preset)) };
}

export function resolveCameraCommand(command: unknown): ResolvedCameraCommand | null {
  if (!isRecord(command)) return null;
  if (command.cameraReset === true) return { cameraReset: true };
  const cameraOrbit = normalizeCameraOrbitCommand(command.cameraOrbit);
  if (cameraOrbit) return { cameraOrbit };
  const cameraPose = normalizeCameraPose(
    command.cameraPose ?? command.desiredCameraPose ?? command.cameraState,
  );
  if (cameraPose) return { cameraPose };
  const preset = Object.values(CAMERA_VIEW_PRESETS).find((name) => name === command.cameraViewPreset);
  return preset ? createCameraPresetCommand(preset) : null;
}

/** Where the camera is, with the values of the camera endpoints that controllers follow. */
export interface CameraFeedback {
  readonly cameraPose: CameraPose;
  readonly values: {
    readonly cameraOrbitAzimuth: number;
    readonly cameraOrbitElevation: number;
    readonly cameraOrbitDistance: number;
  };
}

export function buildCameraFeedback(pose: unknown): CameraFeedback | null {
  const cameraPose = normalizeCameraPose(pose);
  if (!cameraPose) return null;
  const { azimuth, elevation, distance } = cameraPoseToOrbit(cameraPose);
  return {
    cameraPose,
    values: { cameraOrbitAzimuth: azimuth, cameraOrbitElevation: elevation, cameraOrbitDistance: distance },
  };
}
