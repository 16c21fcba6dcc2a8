import { type Box3, type Camera, Matrix4 as Matrix, type Matrix4, type Sphere, Vector3 } from 'three/webgpu';

/** The part of the screen that something can be seen in, from -1 to 1 on both axes, y upwards. */
export type ScreenBounds = { minX: number; minY: number; maxX: number; maxY: number };

export const FULL_SCREEN: Readonly<ScreenBounds> = Object.freeze({ minX: -1, minY: -1, maxX: 1, maxY: 1 });

const toView = new Matrix();
const point = new Vector3();

/** What a camera sees of a line from `-radius` to `radius` around (`across`, `depth`), as a range of tangents. */
function tangentRange(across: number, depth: number, radius: number): [number, number] {
  const distance = Math.hypot(across, depth);
  if (distance <= radius) return [-Infinity, Infinity];
  const middle = Math.atan2(across, depth);
  const half = Math.asin(radius / distance);
  const tangent = (angle: number) =>
    Math.abs(angle) < Math.PI / 2 ? Math.tan(angle) : Math.sign(angle) * Infinity;
  return [tangent(middle - half), tangent(middle + half)];
}

function sphereBounds(sphere: Sphere, projection: readonly number[]): ScreenBounds {
  const { x, y, z } = point.copy(sphere.center).applyMatrix4(toView);
  const radius = sphere.radius * toView.getMaxScaleOnAxis();
  const [left, right] = tangentRange(x, -z, radius);
  const [bottom, top] = tangentRange(y, -z, radius);
  const [scaleX, scaleY, shiftX, shiftY] = [0, 5, 8, 9].map((index) => projection[index]!) as [
    number,
    number,
    number,
    number,
  ];
  return {
    minX: scaleX * left - shiftX,
    maxX: scaleX * right - shiftX,
    minY: scaleY * bottom - shiftY,
    maxY: scaleY * top - shiftY,
  };
}

function boxBounds({ min, max }: Box3, projection: Matrix4, perspective: boolean): ScreenBounds {
  const bounds = { minX: Infinity, minY: Infinity, maxX: -Infinity, maxY: -Infinity };
  for (let corner = 0; corner < 8; corner++) {
    point.set(corner & 1 ? min.x : max.x, corner & 2 ? min.y : max.y, corner & 4 ? min.z : max.z);
    point.applyMatrix4(toView);
    // A corner behind the eye has no place on the screen: the box may reach anywhere.
    if (perspective && point.z > -1e-3) return { ...FULL_SCREEN };
    point.applyMatrix4(projection);
    bounds.minX = Math.min(bounds.minX, point.x);
    bounds.maxX = Math.max(bounds.maxX, point.x);
    bounds.minY = Math.min(bounds.minY, point.y);
    bounds.maxY = Math.max(bounds.maxY, point.y);
  }
  return bounds;
}

function limit(value: number): number {
  return Math.min(1, Math.max(-1, value));
}

/**
 * The tightest rectangle of the screen that is sure to hold a body given by its bounding box and sphere; of no
 * size where the body lies beside the screen.
 */
export function resolveScreenBounds(
  { boundingBox, boundingSphere }: { boundingBox: Box3 | null; boundingSphere: Sphere | null },
  matrixWorld: Matrix4,
  camera: Camera,
): ScreenBounds {
  toView.copy(camera.matrixWorld).invert().multiply(matrixWorld);
  const projection = camera.projectionMatrix;
  const perspective = projection.elements[15] === 0;
  const box = boundingBox ? boxBounds(boundingBox, projection, perspective) : FULL_SCREEN;
  const sphere =
    boundingSphere && perspective ? sphereBounds(boundingSphere, projection.elements) : FULL_SCREEN;
  return {
    minX: limit(Math.max(box.minX, sphere.minX)),
    minY: limit(Math.max(box.minY, sphere.minY)),
    maxX: limit(Math.min(box.maxX, sphere.maxX)),
    maxY: limit(Math.min(box.maxY, sphere.maxY)),
  };
}
