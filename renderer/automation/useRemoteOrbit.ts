import { type RefObject, useEffect, useRef } from 'react';
import { CAMERA_COMMAND_EVENT, type CameraPose, resolveCameraCommand, setCameraOrbitAxis } from '#engine';

/** A controller that has rested this long has turned the view to where it should stay. */
const ORBIT_REST_MS = 180;

/**
 * Lets controllers turn the camera of the listener's picture. Until they rest, the pose goes from here straight to the
 * picture, and no component hears of each step.
 */
export function useRemoteOrbit(camera: {
  readPose(): CameraPose;
  /** Remembers where the view was turned to. */
  record(pose: CameraPose): unknown;
  /** Takes the camera home, and tells nobody. */
  goHome(): unknown;
}): RefObject<CameraPose | null> {
  const streamedPoseRef = useRef<CameraPose | null>(null);
  const cameraRef = useRef(camera);
  useEffect(() => {
    cameraRef.current = camera;
  });

  useEffect(() => {
    let timer: number | undefined;
    const rest = () => {
      const pose = streamedPoseRef.current;
      streamedPoseRef.current = null;
      if (pose) cameraRef.current.record(pose);
    };
    const follow = ({ detail }: CustomEvent) => {
      const command = resolveCameraCommand(detail);
      clearTimeout(timer);
      if (command?.cameraOrbit) {
        const { axis, value } = command.cameraOrbit;
        const base = streamedPoseRef.current ?? cameraRef.current.readPose();
        streamedPoseRef.current = setCameraOrbitAxis(base, axis, value);
        timer = window.setTimeout(rest, ORBIT_REST_MS);
      } else {
        // Somebody has chosen another view.
        streamedPoseRef.current = null;
        if (command?.cameraReset) cameraRef.current.goHome();
      }
    };
    const listener = follow as unknown as EventListener;
    window.addEventListener(CAMERA_COMMAND_EVENT, listener);
    return () => {
      clearTimeout(timer);
      window.removeEventListener(CAMERA_COMMAND_EVENT, listener);
    };
  }, []);
  return streamedPoseRef;
}
