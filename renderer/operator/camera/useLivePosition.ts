import { type RefObject, useEffect, useState } from 'react';
import type { CameraPose } from '#engine';
import { type CameraPositionReadout, formatCameraPositionReadout } from './cameraCoordinates';

/** The position on the screen in words, followed frame by frame while somebody looks. */
export function useLivePosition(
  isFollowing: boolean,
  pose: CameraPose | null,
  poseRef: RefObject<CameraPose | null> | null,
): CameraPositionReadout | null {
  const [live, setLive] = useState<CameraPositionReadout | null>(null);
  useEffect(() => {
    if (!isFollowing || !poseRef) return;
    let frame = 0;
    const follow = () => {
      const next = formatCameraPositionReadout(poseRef.current);
      setLive((shown) =>
        shown?.x === next?.x && shown?.y === next?.y && shown?.z === next?.z ? shown : next,
      );
      frame = requestAnimationFrame(follow);
    };
    follow();
    return () => {
      cancelAnimationFrame(frame);
      setLive(null);
    };
  }, [isFollowing, poseRef]);
  return live ?? formatCameraPositionReadout(pose);
}
