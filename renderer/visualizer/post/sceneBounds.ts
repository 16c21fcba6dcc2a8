import type { Camera, Mesh, Object3D } from 'three/webgpu';
import { FULL_SCREEN, resolveScreenBounds, type ScreenBounds } from '../volume/screenBounds';

/** Pixels around a body that its halo and its smoothed edges may reach. */
const MARGIN = 4;

/**
 * The part of the screen in which a scene shows anything, with room for what the post stages add around it; null
 * when it shows nothing.
 */
export function resolveSceneBounds(
  scene: Object3D,
  camera: Camera,
  width: number,
  height: number,
): ScreenBounds | null {
  const bounds: ScreenBounds = { minX: 1, minY: 1, maxX: -1, maxY: -1 };
  scene.traverseVisible((object) => {
    const { geometry, matrixWorld } = object as Mesh;
    if (!geometry) return;
    if (!geometry.boundingBox) geometry.computeBoundingBox();
    if (!geometry.boundingSphere) geometry.computeBoundingSphere();
    const body = resolveScreenBounds(geometry, matrixWorld, camera);
    bounds.minX = Math.min(bounds.minX, body.minX);
    bounds.minY = Math.min(bounds.minY, body.minY);
    bounds.maxX = Math.max(bounds.maxX, body.maxX);
    bounds.maxY = Math.max(bounds.maxY, body.maxY);
  });
  if (bounds.minX >= bounds.maxX || bounds.minY >= bounds.maxY) return null;
  const [marginX, marginY] = [(2 * MARGIN) / width, (2 * MARGIN) / height];
  return {
    minX: Math.max(FULL_SCREEN.minX, bounds.minX - marginX),
    minY: Math.max(FULL_SCREEN.minY, bounds.minY - marginY),
    maxX: Math.min(FULL_SCREEN.maxX, bounds.maxX + marginX),
    maxY: Math.min(FULL_SCREEN.maxY, bounds.maxY + marginY),
  };
}
