import { isRecord } from '../contracts/fieldChecks';
import { clamp } from '../numbers/clamp';

export interface CameraVector {
  readonly x: number;
  readonly y: number;
  readonly z: number;
}

/**
 * Where the one perspective camera stands and what it looks at, in world units with y up. It is what views
 * are stored, sent and compared as.
 */
export interface CameraPose {
  readonly position: CameraVector;
  readonly target: CameraVector;
  /** Of any length. */
  readonly up: CameraVector;
  /** In degrees, as a perspective camera takes it. */
  readonly fov: number;
}

/** A pose read from outside, of which anything may be missing or wrong. */
export type LooseCameraPose = { readonly [Part in keyof CameraPose]?: unknown };

export const DEFAULT_CAMERA_FOV = 65;

/** Below this the camera would sit inside what it looks at. */
const SMALLEST_STORED_DISTANCE = 0.05;
/** From farther away the picture would soon be a dot, so every way of moving the camera ends here. */
export const LARGEST_CAMERA_DISTANCE = 32;
const STORED_FOV = { min: 10, max: 120 };

/** A copy of the vector, or null unless all three coordinates are finite numbers. */
export function readCameraVector(value: unknown): CameraVector | null {
  if (!isRecord(value)) return null;
  const { x, y, z } = value;
  return Number.isFinite(x) && Number.isFinite(y) && Number.isFinite(z)
    ? ({ x, y, z } as CameraVector)
    : null;
}

export function vectorLength({ x, y, z }: CameraVector): number {
  return Math.sqrt(x * x + y * y + z * z);
}

/** From what a pose looks at to where it stands. */
export function viewOffset({ position, target }: Pick<CameraPose, 'position' | 'target'>): CameraVector {
  return { x: position.x - target.x, y: position.y - target.y, z: position.z - target.z };
}

export function normalizeCameraPose(value: unknown): CameraPose | null {
  if (!isRecord(value)) return null;
  const position = readCameraVector(value.position);
  const target = readCameraVector(value.target);
  const up = readCameraVector(value.up);
  return position && target && up && Number.isFinite(value.fov)
    ? { position, target, up, fov: value.fov as number }
    : null;
}

/** The pose's position, brought nearer along the line of view where it lies too far out. */
function holdPosition({ position, target }: CameraPose): CameraVector {
  const offset = viewOffset({ position, target });
  const share = LARGEST_CAMERA_DISTANCE / vectorLength(offset);
  if (share >= 1) return position;
  return {
    x: target.x + offset.x * share,
    y: target.y + offset.y * share,
    z: target.z + offset.z * share,
  };
}

function roundForStorage(vector: CameraVector): CameraVector {
  // Adding 0 turns a negative zero into a plain one.
  const round = (coordinate: number) => Math.round(coordinate * 10_000) / 10_000 + 0;
  return { x: round(vector.x), y: round(vector.y), z: round(vector.z) };
}

/** The pose as presets and saved views keep it, or null when nothing could be seen from it. */
export function normalizeStoredCameraPose(value: unknown): CameraPose | null {
  const pose = normalizeCameraPose(value);
  if (!pose) return null;
  const position = roundForStorage(holdPosition(pose));
  const target = roundForStorage(pose.target);
  const up = roundForStorage(pose.up);
  if (vectorLength(viewOffset({ position, target })) < SMALLEST_STORED_DISTANCE || vectorLength(up) === 0) {
    return null;
  }
  return { position, target, up, fov: clamp(pose.fov, STORED_FOV.min, STORED_FOV.max) };
}

const VECTORS = ['position', 'target', 'up'] as const;
const COORDINATES = ['x', 'y', 'z'] as const;

export function areCameraPosesEqual(
  a: CameraPose | null | undefined,
  b: CameraPose | null | undefined,
): boolean {
  if (a === b) return true;
  if (!a || !b) return false;
  return (
    a.fov === b.fov && VECTORS.every((part) => COORDINATES.every((axis) => a[part][axis] === b[part][axis]))
  );
}

/** Whether a live camera still sits at a stored view: where it stands and what it looks at, not how it is turned. */
export function areCameraPosesNear(a: unknown, b: unknown, tolerance = 0.05): boolean {
  const first = normalizeStoredCameraPose(a);
  const second = normalizeStoredCameraPose(b);
  if (!first || !second) return false;
  return (['position', 'target'] as const).every((part) =>
    COORDINATES.every((axis) => Math.abs(first[part][axis] - second[part][axis]) <= tolerance),
  );
}

export function scaleCameraPoseDistance<Pose extends CameraPose | null | undefined>(
  pose: Pose,
  factor: number,
): Pose {
  if (!pose || !Number.isFinite(factor) || factor === 1) return pose;
  const { x, y, z } = pose.position;
  return { ...pose, position: { x: x * factor, y: y * factor, z: z * factor } };
}

/** Keeps tiny coordinates from being read out as a negative zero. */
export function snapCameraCoordinate(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) && Math.abs(value) >= 0.005 ? value : 0;
}
