import { type Camera, type Matrix4, Vector3 } from 'three/webgpu';

const CLOSE = 1e-5;
const right = new Vector3();
const eye = new Vector3();

/**
 * Whether a camera sees the cavity as its own mirror image, left and right. The observer's state doesn't change when
 * axes are swapped or turned around, so that is so wherever the camera stands upright in one of the cube's planes of
 * symmetry, as it does in every default view.
 */
export function isMirrorView(matrixWorld: Matrix4, camera: Camera): boolean {
  const projection = camera.projectionMatrix.elements;
  if (projection[15] !== 0 || projection[8] !== 0) return false;
  const toLocal = matrixWorld.clone().invert();
  right.setFromMatrixColumn(camera.matrixWorld, 0).transformDirection(toLocal);
  eye.setFromMatrixPosition(camera.matrixWorld).applyMatrix4(toLocal);
  const slopes = right
    .toArray()
    .map(Math.abs)
    .sort((a, b) => a - b) as [number, number, number];
  const facesPlane = slopes[0] < CLOSE && (slopes[1] < CLOSE || slopes[2] - slopes[1] < CLOSE);
  return facesPlane && Math.abs(eye.dot(right)) < CLOSE * (1 + eye.length());
}
