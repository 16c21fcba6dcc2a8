import { type RefObject, useEffect } from 'react';
import type { CameraPose } from '#engine';
import { useDistinctState } from '../../page/useDistinctState';
import { type CameraPositionReadout, formatCameraPositionReadout } from './cameraCoordinates';

/**
 * Two nulls count as the same, because both sides then read undefined.
 */
const isSame = (shown: CameraPositionReadout | null, next: CameraPositionReadout | null) =>
  shown?.x === next?.x && shown?.y === next?.y && shown?.z === next?.z;

/** The position on the screen in words, followed frame by frame while somebody looks. */
export function useLivePosition(
  isFollowing: boolean,
  pose: CameraPose | null,
  poseRef: RefObject<CameraPose | null> | null,
): CameraPositionReadout | null {
  const [live, setLive] = useDistinctState<CameraPositionReadout | null>(null, isSame);
  useEffect(() => {
    if (!isFollowing || !poseRef) return;
    let frame = 0;
    const follow = () => {
      setLive(formatCameraPositionReadout(poseRef.current));
      frame = requestAnimationFrame(follow);
    };
    // Called directly, so the first readout doesn't wait for a frame; from then on each call books
    // the next one.
    follow();
    return () => {
      cancelAnimationFrame(frame);
      // The return prefers live over pose, so a readout left here would go on hiding the pose
      // after following ends.
      setLive(null);
    };
  }, [isFollowing, poseRef, setLive]);
  return live ?? formatCameraPositionReadout(pose);
}
