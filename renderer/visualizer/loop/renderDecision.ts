import type { Object3D } from 'three/webgpu';
import type { CameraRenderSignal, RenderLoopProps } from './renderLoopProps';

/** Camera gestures alone are drawn at most this often. */
const CAMERA_RENDER_INTERVAL_MS = 1000 / 30;
/** Callbacks come a little early as often as late. */
const PACING_TOLERANCE_MS = 0.5;

export interface PacingState {
  nextRenderDueAtMs: number;
}

export function isSceneGraphAttached(root: Object3D | null | undefined, scene: Object3D): boolean {
  for (let object = root; object; object = object.parent) if (object === scene) return true;
  return !root;
}

/** The logo stands for silence: it shows only while nothing sounds and nothing is about to. */
export function canShowIdleLogo({
  props,
  hasIdleOverlay,
  hasFeatureModel,
  status,
}: {
  props: Pick<
    RenderLoopProps,
    'audioFeatureAuthorityRole' | 'presentationEnabled' | 'suppressRender' | 'liveInputUiState'
  >;
  hasIdleOverlay: boolean;
  hasFeatureModel: boolean;
  status: { readonly isPlaying?: boolean; readonly isLiveInputActive?: boolean } | null;
}): boolean {
  return (
    props.audioFeatureAuthorityRole === 'local-producer' &&
    props.presentationEnabled !== false &&
    !props.suppressRender &&
    hasIdleOverlay &&
    !hasFeatureModel &&
    !status?.isPlaying &&
    !status?.isLiveInputActive &&
    props.liveInputUiState !== 'starting'
  );
}

export const isPacing = (framesPerSecond: number | null | undefined): framesPerSecond is number =>
  Number.isFinite(framesPerSecond) && framesPerSecond! > 0;

/** Whether this callback is the one in which a paced frame is due; if so, the next one is scheduled. */
export function shouldRenderPacedFrame(
  pacing: PacingState,
  framesPerSecond: number | null | undefined,
  nowMs: number,
): boolean {
  if (!isPacing(framesPerSecond)) return true;
  const dueMs = pacing.nextRenderDueAtMs;
  if (nowMs + PACING_TOLERANCE_MS < dueMs) return false;
  const periodMs = 1000 / framesPerSecond;
  const keepsRhythm = Number.isFinite(dueMs) && nowMs - dueMs < periodMs;
  pacing.nextRenderDueAtMs = (keepsRhythm ? dueMs : nowMs) + periodMs;
  return true;
}

export function isCameraRenderDue(
  signal: CameraRenderSignal | null,
  lastCameraRenderAtMs: number,
  nowMs: number,
): boolean {
  if (!signal) return false;
  return signal.phase === 'end' || nowMs - lastCameraRenderAtMs >= CAMERA_RENDER_INTERVAL_MS;
}

/** A surface that follows another page has nothing new to draw until a new frame arrives from there. */
export function shouldAdvanceFrame({
  isExternalConsumer,
  hasExternalFrame,
  clockAdvances,
  controlsChanged,
  force,
}: {
  isExternalConsumer: boolean;
  hasExternalFrame: boolean;
  clockAdvances: boolean;
  controlsChanged: boolean;
  force: boolean;
}): boolean {
  if (controlsChanged || force) return true;
  return hasExternalFrame ? clockAdvances : !isExternalConsumer;
}
