import type { CameraRenderSignal } from './renderLoopProps';

/** Camera gestures alone are drawn at most this often. */
const INTERVAL_MS = 1000 / 30;

/** Follows the user's camera gestures and says when one is worth a frame of its own. */
export function createCameraGesture() {
  let knownVersion = 0;
  let waiting: CameraRenderSignal['phase'] = null;
  let drawnAtMs = Number.NEGATIVE_INFINITY;

  return {
    follow(signal: Readonly<CameraRenderSignal> | null | undefined) {
      if (!signal || !Number.isInteger(signal.version) || signal.version <= knownVersion) return;
      knownVersion = signal.version;
      waiting = signal.phase ?? 'change';
    },
    isDue: (nowMs: number) => waiting !== null && (waiting === 'end' || nowMs - drawnAtMs >= INTERVAL_MS),
    /** A frame is being drawn, with the camera where it now is. */
    drawn(nowMs: number) {
      if (waiting === null) return;
      waiting = null;
      drawnAtMs = nowMs;
    },
  };
}
