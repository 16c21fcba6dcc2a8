import { createContext, useContext } from 'react';
import type { Camera, PerspectiveCamera, Vector3 } from 'three/webgpu';
import { type CameraPose, type CameraVector, DEFAULT_CAMERA_FOV } from '#engine';

/** As much of orbit controls as a pose needs. */
interface PosedOrbitControls {
  readonly target: Vector3;
  enableDamping?: boolean;
  update(): unknown;
  saveState?(): void;
}

type LoosePose = { readonly [Part in keyof CameraPose]?: CameraPose[Part] | undefined };

const UP: CameraVector = { x: 0, y: 1, z: 0 };
const ORIGIN: CameraVector = { x: 0, y: 0, z: 0 };

function readVector(vector: Partial<CameraVector> | null | undefined, missing: CameraVector): CameraVector {
  const read = (axis: keyof CameraVector) =>
    Number.isFinite(vector?.[axis]) ? vector![axis]! : missing[axis];
  return { x: read('x'), y: read('y'), z: read('z') };
}

/** Two poses with the same key show the same view. */
export function cameraPoseKey(pose: LoosePose | null | undefined, nonce: number | null = 0): string {
  if (!pose) return `none:${nonce}`;
  const position = readVector(pose.position, ORIGIN);
  const target = readVector(pose.target, ORIGIN);
  const up = readVector(pose.up, UP);
  const numbers = [position, target, up].flatMap(({ x, y, z }) => [x, y, z]);
  return [nonce, ...numbers, pose.fov ?? DEFAULT_CAMERA_FOV].join(':');
}

export function readCameraPose({
  orbitControls,
  camera,
}: {
  orbitControls: Pick<PosedOrbitControls, 'target'> | null | undefined;
  camera: (Pick<Camera, 'position' | 'up'> & { readonly fov?: number }) | null | undefined;
}): CameraPose {
  return {
    position: readVector(camera?.position, ORIGIN),
    target: readVector(orbitControls?.target, ORIGIN),
    up: readVector(camera?.up, UP),
    fov: Number.isFinite(camera?.fov) ? camera!.fov! : DEFAULT_CAMERA_FOV,
  };
}

/** Puts the camera where a pose says; false without a pose or a camera. */
export function applyCameraPose(
  pose: LoosePose | null | undefined,
  camera: Camera | null | undefined,
  orbitControls: PosedOrbitControls | null = null,
): boolean {
  if (!pose || !camera) return false;
  const target = readVector(pose.target, ORIGIN);
  const lens = camera as Partial<Pick<PerspectiveCamera, 'fov' | 'updateProjectionMatrix'>>;
  const place = () => {
    camera.position.copy(readVector(pose.position, ORIGIN) as Vector3);
    camera.up.copy(readVector(pose.up, UP) as Vector3);
    if (lens.fov !== undefined && Number.isFinite(pose.fov)) lens.fov = pose.fov!;
    orbitControls?.target.copy(target as Vector3);
  };
  place();
  if (orbitControls) {
    const { enableDamping } = orbitControls;
    if (enableDamping !== undefined) {
      // One undamped update lets go of the momentum of an earlier gesture.
      orbitControls.enableDamping = false;
      orbitControls.update();
      orbitControls.enableDamping = enableDamping;
      place();
    }
    orbitControls.update();
    orbitControls.saveState?.();
  } else {
    camera.lookAt(target.x, target.y, target.z);
  }
  lens.updateProjectionMatrix?.();
  camera.updateMatrixWorld(true);
  return true;
}

/** Tells a drag that moved the camera from a mere press. */
export function createOrbitGestureTracker() {
  let moved = false;
  return {
    start() {
      moved = false;
    },
    change() {
      moved = true;
    },
    end() {
      const hasMoved = moved;
      moved = false;
      return hasMoved;
    },
  };
}

/** Lets the interface around a scene read and set the view that is on the screen. */
export interface CameraPoseReader {
  readPose(): CameraPose;
  applyPose(pose: CameraPose): void;
}

export const CameraPoseReaderContext = createContext<CameraPoseReader | null>(null);
export const useCameraPoseReader = () => useContext(CameraPoseReaderContext);
