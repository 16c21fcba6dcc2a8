import { isRecord } from '../contracts/fieldChecks';
import { clamp, clamp01 } from '../numbers/clamp';
import { readNumber } from '../numbers/readNumber';
import { table } from '../table';
import {
  type CameraPose,
  type CameraVector,
  DEFAULT_CAMERA_FOV,
  LARGEST_CAMERA_DISTANCE,
  type LooseCameraPose,
  vectorLength,
  viewOffset,
} from './cameraPose';

/**
 * Where the camera stands about its target: azimuth about the y axis from +z toward +x, elevation from the
 * horizon toward +y, both in degrees, and the distance in world units.
 */
interface CameraOrbit {
  readonly azimuth: number;
  readonly elevation: number;
  readonly distance: number;
}
export type CameraOrbitAxis = keyof CameraOrbit;

export const CAMERA_ORBIT_AXES = Object.freeze({
  azimuth: 'azimuth',
  elevation: 'elevation',
  distance: 'distance',
});

/** What controllers may set. Elevation stops short of the poles, where azimuth means nothing. */
export const CAMERA_ORBIT_RANGES: Readonly<
  Record<CameraOrbitAxis, { readonly min: number; readonly max: number }>
> = table({
  azimuth: table({ min: -180, max: 180 }),
  elevation: table({ min: -85, max: 85 }),
  distance: table({ min: 2, max: LARGEST_CAMERA_DISTANCE }),
});

/** A controller's request to move the camera along one axis. */
export interface CameraOrbitCommand {
  readonly axis: CameraOrbitAxis;
  readonly value: number;
  readonly transport: 'midi' | 'osc' | null;
}

const ORIGIN: CameraVector = { x: 0, y: 0, z: 0 };
const UP: CameraVector = { x: 0, y: 1, z: 0 };
const AHEAD: CameraVector = { x: 0, y: 0, z: 1 };
const DEGREES = 180 / Math.PI;

function completeVector(value: unknown, fallback: CameraVector): CameraVector {
  const given = isRecord(value) ? value : {};
  const read = (axis: keyof CameraVector) =>
    Number.isFinite(given[axis]) ? (given[axis] as number) : fallback[axis];
  return { x: read('x'), y: read('y'), z: read('z') };
}

export function cameraPoseToOrbit(pose: LooseCameraPose): CameraOrbit {
  const target = completeVector(pose.target, ORIGIN);
  const position = completeVector(pose.position, AHEAD);
  const offset = viewOffset({ position, target });
  const distance = Math.max(1e-6, vectorLength(offset));
  return {
    azimuth: Math.atan2(offset.x, offset.z) * DEGREES,
    elevation: Math.asin(clamp(offset.y / distance, -1, 1)) * DEGREES,
    distance,
  };
}

export function orbitToCameraPose(
  pose: LooseCameraPose,
  { azimuth, elevation, distance }: CameraOrbit,
): CameraPose {
  const target = completeVector(pose.target, ORIGIN);
  const level = distance * Math.cos(elevation / DEGREES);
  return {
    position: {
      x: target.x + level * Math.sin(azimuth / DEGREES),
      y: target.y + distance * Math.sin(elevation / DEGREES),
      z: target.z + level * Math.cos(azimuth / DEGREES),
    },
    target,
    up: completeVector(pose.up, UP),
    fov: Number.isFinite(pose.fov) ? (pose.fov as number) : DEFAULT_CAMERA_FOV,
  };
}

/** Nearer to straight above or below than this, the world's "up" says nothing about how a picture stands. */
const POLE_DEGREES = 89;

/** The pose with a level horizon, as the views from above and below don't have it and every other one does. */
export function levelCameraPose(pose: CameraPose): CameraPose {
  const isAtPole = Math.abs(cameraPoseToOrbit(pose).elevation) > POLE_DEGREES;
  return isAtPole ? pose : { ...pose, up: { ...UP } };
}

export function clampCameraOrbitValue(axis: unknown, value: unknown): number | null {
  const number = readNumber(value);
  if (typeof axis !== 'string' || !Object.hasOwn(CAMERA_ORBIT_RANGES, axis) || !Number.isFinite(number)) {
    return null;
  }
  const { min, max } = CAMERA_ORBIT_RANGES[axis as CameraOrbitAxis];
  return clamp(number, min, max);
}

/** Moves one axis and leaves the other two where they are, even outside their ranges. */
export function setCameraOrbitAxis(
  pose: LooseCameraPose | null | undefined,
  axis: unknown,
  value: unknown,
): CameraPose | null {
  const held = clampCameraOrbitValue(axis, value);
  if (held === null || !pose) return null;
  return levelCameraPose(
    orbitToCameraPose(pose, { ...cameraPoseToOrbit(pose), [axis as CameraOrbitAxis]: held }),
  );
}

export function normalizeCameraOrbitCommand(value: unknown): CameraOrbitCommand | null {
  if (!isRecord(value)) return null;
  const held = clampCameraOrbitValue(value.axis, value.value);
  if (held === null) return null;
  const { transport } = value;
  return {
    axis: value.axis as CameraOrbitAxis,
    value: held,
    transport: transport === 'midi' || transport === 'osc' ? transport : null,
  };
}

/** The shorter way round; a half turn goes the way of the plain difference. */
function shortestTurn(from: number, to: number): number {
  const turn = ((((to - from + 180) % 360) + 360) % 360) - 180;
  return turn === -180 && to > from ? 180 : turn;
}

function mix(from: number, to: number, t: number): number {
  return from + (to - from) * t;
}

function mixVectors(from: CameraVector, to: CameraVector, t: number): CameraVector {
  return { x: mix(from.x, to.x, t), y: mix(from.y, to.y, t), z: mix(from.z, to.z, t) };
}

/** A pose on the way from one to the other, along the orbit rather than through what the camera looks at. */
export function interpolateCameraPose(
  from: LooseCameraPose | null | undefined,
  to: LooseCameraPose | null | undefined,
  t: number,
): CameraPose | null {
  if (!from || !to) return null;
  const part = clamp01(t);
  const start = cameraPoseToOrbit(from);
  const end = cameraPoseToOrbit(to);
  const target = completeVector(from.target, ORIGIN);
  const up = completeVector(from.up, UP);
  return orbitToCameraPose(
    {
      target: mixVectors(target, completeVector(to.target, target), part),
      up: mixVectors(up, completeVector(to.up, up), part),
      fov: mix(readNumber(from.fov ?? DEFAULT_CAMERA_FOV), readNumber(to.fov ?? DEFAULT_CAMERA_FOV), part),
    },
    {
      azimuth: start.azimuth + shortestTurn(start.azimuth, end.azimuth) * part,
      elevation: mix(start.elevation, end.elevation, part),
      distance: mix(start.distance, end.distance, part),
    },
  );
}
