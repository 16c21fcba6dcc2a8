/** How the visible volume is clipped; the field itself always fills the cube. */
export const VOLUME_SHAPES = Object.freeze({ sphere: 'sphere', cube: 'cube' });
export type VolumeShape = (typeof VOLUME_SHAPES)[keyof typeof VOLUME_SHAPES];

export function normalizeVolumeShape(value: unknown): VolumeShape {
  return value === VOLUME_SHAPES.cube ? value : VOLUME_SHAPES.sphere;
}
