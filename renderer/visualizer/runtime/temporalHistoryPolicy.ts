/*
 * Decides from the drawing method, the request for TRAA, the frame's authority and the scene's
 * velocities whether earlier frames may be blended in. The checks run in that order and the first
 * that fails gives the reason. Motion alone does not forbid history; it only changes the reason.
 */
import { hasFeatureFrameRenderAuthority, type RendererFeatureFrame } from '#engine';
import type { SceneMotionSnapshot } from './sceneMotionState';

/**
 * Radians a second; a speed of exactly this much still counts as standing still.
 */
const MOVING = 0.0001;

/** Whether earlier frames may be blended into this one, and why. */
interface TemporalHistoryPolicy {
  readonly traaEnabled: boolean;
  readonly accumulateHistory: boolean;
  readonly shouldBypassHistory: boolean;
  readonly reason:
    | 'non-raymarch-pipeline'
    | 'traa-disabled'
    | 'render-not-authorized'
    | 'reprojectable-scene-motion'
    | 'stable-raymarch-frame';
}

const NO_HISTORY = { traaEnabled: false, accumulateHistory: false, shouldBypassHistory: false };

export function resolveTemporalHistoryPolicy({
  visualizationMethod,
  traaRequested = false,
  featureFrame = null,
  sceneSnapshot = null,
}: {
  visualizationMethod: string | null | undefined;
  traaRequested?: boolean;
  featureFrame?: RendererFeatureFrame | null;
  sceneSnapshot?: Partial<SceneMotionSnapshot> | null;
}): TemporalHistoryPolicy {
  if (visualizationMethod !== 'raymarch') return { ...NO_HISTORY, reason: 'non-raymarch-pipeline' };
  if (traaRequested !== true) return { ...NO_HISTORY, reason: 'traa-disabled' };
  if (!hasFeatureFrameRenderAuthority(featureFrame)) {
    // TRAA stays enabled here, so a caller that reads only `traaEnabled` gets the same answer with
    // or without a feature frame.
    return { ...NO_HISTORY, traaEnabled: true, shouldBypassHistory: true, reason: 'render-not-authorized' };
  }
  const { angularVelocity, pitchVelocity, rollVelocity } = sceneSnapshot ?? {};
  // Missing or non-finite velocities count as no motion.
  const isMoving = [angularVelocity, pitchVelocity, rollVelocity].some(
    (velocity) => Number.isFinite(velocity) && Math.abs(velocity!) > MOVING,
  );
  return {
    traaEnabled: true,
    accumulateHistory: true,
    shouldBypassHistory: false,
    reason: isMoving ? 'reprojectable-scene-motion' : 'stable-raymarch-frame',
  };
}
