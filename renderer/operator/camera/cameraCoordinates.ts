import { type CameraVector, snapCameraCoordinate } from '#engine';

/** A camera's position as people read it, with signs so that the figures keep their places. */
export type CameraPositionReadout = Readonly<Record<keyof CameraVector, string>>;

export const CAMERA_AXES = ['x', 'y', 'z'] as const satisfies readonly (keyof CameraVector)[];

const mapAxes = (map: (axis: keyof CameraVector) => string): CameraPositionReadout => ({
  x: map('x'),
  y: map('y'),
  z: map('z'),
});

export function formatCameraPositionReadout(
  pose: { readonly position?: CameraVector } | null | undefined,
): CameraPositionReadout | null {
  const position = pose?.position;
  if (!position) return null;
  return mapAxes((axis) => {
    const value = snapCameraCoordinate(position[axis]);
    return `${value >= 0 ? '+' : ''}${value.toFixed(2)}`;
  });
}

/** One coordinate as one would type it. */
export function formatCameraCoordinate(value: number | null | undefined): string {
  const rounded = Math.round((value ?? 0) * 100) / 100;
  return String(rounded === 0 ? 0 : rounded);
}

export const formatCameraCoordinates = (position: CameraVector | null | undefined) =>
  mapAxes((axis) => formatCameraCoordinate(position?.[axis]));

export function formatCameraViewCoordinates(position: CameraVector | null | undefined): string {
  return Object.values(formatCameraCoordinates(position)).join(' · ');
}
