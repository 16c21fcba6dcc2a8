/*
 * Turns view names into camera poses and, the other way, finds the named view that a given pose
 * matches. Names pass through normalizeCameraPresetName to a definition, from which
 * resolvePresetCameraPose builds a pose about the origin. Matching builds that same pose, fills
 * gaps in the given one from it and compares directions, so distance plays no part. The default
 * side pose is built while the module loads, so the definitions and the helpers they use must stay
 * above it.
 */
import { isRecord } from '../contracts/fieldChecks';
import { table } from '../table';
import {
  type CameraPose,
  type CameraVector,
  DEFAULT_CAMERA_FOV,
  type LooseCameraPose,
  readCameraVector,
  vectorLength,
  viewOffset,
} from './cameraPose';

export const CAMERA_VIEW_PRESETS = Object.freeze({ topDown: 'top-down', side: 'side' });
export type CameraViewPreset = (typeof CAMERA_VIEW_PRESETS)[keyof typeof CAMERA_VIEW_PRESETS];

/**
 * Used on all three axes, which puts the diagonal camera √(3 · 4.5²) ≈ 7.79 from the origin.
 */
export const DEFAULT_ACTIVE_CAMERA_COORDINATE = 4.5;
/** As far from the origin as the diagonal view, to the last bit. */
export const DEFAULT_CAMERA_DISTANCE = vectorLength({
  x: DEFAULT_ACTIVE_CAMERA_COORDINATE,
  y: DEFAULT_ACTIVE_CAMERA_COORDINATE,
  z: DEFAULT_ACTIVE_CAMERA_COORDINATE,
});

/** A view by name: from which side the camera looks at the origin, and which way is up. */
interface CameraPresetDefinition {
  /**
   * Of length 1, since it is multiplied by distance to give the position.
   */
  readonly direction: CameraVector;
  /**
   * Must not run along direction, or the picture's turn would be undefined. That is why the view
   * from above uses -z and not +y.
   */
  readonly up: CameraVector;
  readonly distance: number;
}

const vector = (x: number, y: number, z: number): CameraVector => table({ x, y, z });

export const CAMERA_PRESET_DEFINITIONS: Readonly<Record<CameraViewPreset, CameraPresetDefinition>> = table({
  'top-down': table({ direction: vector(0, 1, 0), up: vector(0, 0, -1), distance: DEFAULT_CAMERA_DISTANCE }),
  side: table({ direction: vector(0, 0, 1), up: vector(0, 1, 0), distance: DEFAULT_CAMERA_DISTANCE }),
});

/**
 * Anything but 'top-down' becomes 'side', including null and misspelled names, so callers that
 * must refuse unknown names have to check first.
 */
export function normalizeCameraPresetName(name: unknown): CameraViewPreset {
  return name === CAMERA_VIEW_PRESETS.topDown ? name : CAMERA_VIEW_PRESETS.side;
}

export function getCameraPresetDefinition(preset: unknown): CameraPresetDefinition {
  return CAMERA_PRESET_DEFINITIONS[normalizeCameraPresetName(preset)];
}

/** A new pose of the named view, which the caller may change. */
export function resolvePresetCameraPose(preset: unknown): CameraPose {
  const { direction, up, distance } = getCameraPresetDefinition(preset);
  return {
    position: { x: direction.x * distance, y: direction.y * distance, z: direction.z * distance },
    target: { x: 0, y: 0, z: 0 },
    up: { ...up },
    fov: DEFAULT_CAMERA_FOV,
  };
}
export { resolvePresetCameraPose as createCanonicalCameraPose };

function freezePose(pose: CameraPose): CameraPose {
  return table({
    position: table(pose.position),
    target: table(pose.target),
    up: table(pose.up),
    fov: pose.fov,
  });
}

/** The diagonal view that the automatic camera takes while sound plays. */
export const DEFAULT_ACTIVE_CAMERA_POSE = freezePose({
  position: vector(
    DEFAULT_ACTIVE_CAMERA_COORDINATE,
    DEFAULT_ACTIVE_CAMERA_COORDINATE,
    DEFAULT_ACTIVE_CAMERA_COORDINATE,
  ),
  target: vector(0, 0, 0),
  up: vector(0, 1, 0),
  fov: DEFAULT_CAMERA_FOV,
});
export { DEFAULT_ACTIVE_CAMERA_POSE as DEFAULT_CAMERA_POSE };

/** The view at which the automatic camera rests in silence. */
export const DEFAULT_SIDE_CAMERA_POSE = freezePose(resolvePresetCameraPose(CAMERA_VIEW_PRESETS.side));

/** Completes a pose of which parts are missing or wrong. */
export function mergeCameraPose<Fallback extends CameraPose | null = null>(
  value: unknown,
  fallback: Fallback = null as Fallback,
): CameraPose | Fallback {
  // A value that isn't a record returns the fallback itself, not a copy, and null when none was
  // given.
  if (!isRecord(value)) return fallback;
  const base = fallback ?? resolvePresetCameraPose(CAMERA_VIEW_PRESETS.topDown);
  // Vectors are taken whole or not at all: one bad coordinate replaces all three. Borrowed vectors
  // are copied so that the result doesn't share them with the fallback.
  return {
    position: readCameraVector(value.position) ?? { ...base.position },
    target: readCameraVector(value.target) ?? { ...base.target },
    up: readCameraVector(value.up) ?? { ...base.up },
    fov: Number.isFinite(value.fov) ? (value.fov as number) : base.fov,
  };
}

/**
 * A zero length, or one that overflows to infinity, can't be divided by, so +z is used instead. A
 * camera inside its target therefore counts as looking from the side.
 */
function unit(direction: CameraVector): CameraVector {
  const { x, y, z } = direction;
  const length = vectorLength(direction);
  return length > 0 && Number.isFinite(length)
    ? { x: x / length, y: y / length, z: z / length }
    : { x: 0, y: 0, z: 1 };
}

function dot(a: CameraVector, b: CameraVector): number {
  return a.x * b.x + a.y * b.y + a.z * b.z;
}

/** How well a pose looks from the preset's side and stands its way up: 1 and 1 are a match, whatever the distance. */
export function compareCameraPoseToPreset(
  pose: LooseCameraPose,
  preset: unknown,
): { directionDot: number; upDot: number } {
  // The preset is also the fallback, so a missing part counts as a perfect match: an empty pose
  // scores 1 and 1.
  const expected = resolvePresetCameraPose(preset);
  const seen = mergeCameraPose(pose, expected);
  return {
    directionDot: dot(unit(viewOffset(seen)), unit(viewOffset(expected))),
    upDot: dot(unit(seen.up), unit(expected.up)),
  };
}

/** Some 5.7 degrees. */
const PRESET_MATCH = 0.995;

export function matchCameraViewPreset(pose: unknown): CameraViewPreset | null {
  if (!isRecord(pose)) return null;
  // Both products must pass. The diagonal view scores 4.5 / 7.79 ≈ 0.58 in direction against
  // either preset and so matches neither.
  const matches = (preset: CameraViewPreset) => {
    const { directionDot, upDot } = compareCameraPoseToPreset(pose, preset);
    return directionDot >= PRESET_MATCH && upDot >= PRESET_MATCH;
  };
  // Top-down is tried first and wins where both match, as with an empty record.
  return Object.values(CAMERA_VIEW_PRESETS).find(matches) ?? null;
}

export function resolveCameraPresetMenuState({
  available = false,
  appliedCameraPose = null,
  fallbackPreset = CAMERA_VIEW_PRESETS.topDown,
}: {
  available?: boolean;
  appliedCameraPose?: CameraPose | null;
  fallbackPreset?: unknown;
} = {}): { visible: boolean; activePreset: CameraViewPreset | null } {
  if (!available) return { visible: false, activePreset: null };
  // An applied pose that matches nothing gives null, not the fallback. A fallback name that isn't
  // known is read as 'side'.
  return {
    visible: true,
    activePreset: appliedCameraPose
      ? matchCameraViewPreset(appliedCameraPose)
      : normalizeCameraPresetName(fallbackPreset),
  };
}
