import { isRecord } from '../contracts/fieldChecks';
import { table } from '../table';
import { type CameraPose, normalizeCameraPose, scaleCameraPoseDistance } from './cameraPose';
import { DEFAULT_ACTIVE_CAMERA_POSE, DEFAULT_SIDE_CAMERA_POSE } from './cameraPresets';

/** What people want of the camera: to find its own view, or to hold this one. */
export type CameraIntent =
  { readonly mode: 'automatic' } | { readonly mode: 'explicit'; readonly pose: CameraPose };

export const AUTOMATIC_CAMERA_INTENT: CameraIntent = table({ mode: 'automatic' });

export function normalizeCameraIntent(value: unknown): CameraIntent | null {
  if (!isRecord(value)) return null;
  if (value.mode === 'automatic') return AUTOMATIC_CAMERA_INTENT;
  const pose = value.mode === 'explicit' ? normalizeCameraPose(value.pose) : null;
  if (!pose) return null;
  for (const vector of [pose.position, pose.target, pose.up]) Object.freeze(vector);
  return table({ mode: 'explicit', pose: table(pose) });
}

/** The pose to show: the automatic camera rests at the side and moves to its diagonal view once sound plays. */
export function resolveCameraIntentPose(
  { intent, active }: { intent: CameraIntent; active: boolean },
  {
    activePose = DEFAULT_ACTIVE_CAMERA_POSE,
    distanceScale = 1,
  }: { activePose?: CameraPose; distanceScale?: number } = {},
): CameraPose {
  if (intent.mode === 'explicit') return intent.pose;
  return scaleCameraPoseDistance(active ? activePose : DEFAULT_SIDE_CAMERA_POSE, distanceScale);
}

interface CameraIntentSnapshot {
  readonly intent: CameraIntent;
  /** Rises when an intent is to be applied again though it hasn't changed. */
  readonly resetNonce: number;
}

/** Holds the page's one camera intent and tells its followers when it changes. */
export interface CameraIntentStore {
  /** The same record until the next accepted change. */
  getSnapshot(): CameraIntentSnapshot;
  subscribe(listener: () => void): () => void;
  /** False when the intent is invalid, or the present one and not to be reapplied. */
  setIntent(intent: unknown, options?: { reapply?: boolean }): boolean;
}

export function createCameraIntentStore(): CameraIntentStore {
  const listeners = new Set<() => void>();
  let snapshot: CameraIntentSnapshot = table({ intent: AUTOMATIC_CAMERA_INTENT, resetNonce: 0 });
  let text = JSON.stringify(snapshot.intent);

  return table({
    getSnapshot: () => snapshot,
    subscribe(listener: () => void) {
      listeners.add(listener);
      return () => {
        listeners.delete(listener);
      };
    },
    setIntent(value: unknown, { reapply = false }: { reapply?: boolean } = {}) {
      const intent = normalizeCameraIntent(value);
      const nextText = JSON.stringify(intent);
      if (!intent || (nextText === text && !reapply)) return false;
      text = nextText;
      snapshot = table({ intent, resetNonce: snapshot.resetNonce + (reapply ? 1 : 0) });
      for (const listener of [...listeners]) listener();
      return true;
    },
  });
}
