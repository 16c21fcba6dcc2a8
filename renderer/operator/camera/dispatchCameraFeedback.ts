import { buildCameraFeedback, CAMERA_FEEDBACK_EVENT, type CameraFeedback } from '#engine';

/** Tells the page where the camera has gone; controllers follow it. Null, and nothing said, for an invalid pose. */
export function dispatchCameraFeedback(pose: unknown): CameraFeedback | null {
  const feedback = buildCameraFeedback(pose);
  if (!feedback || typeof window === 'undefined') return null;
  window.dispatchEvent(new CustomEvent(CAMERA_FEEDBACK_EVENT, { detail: feedback }));
  return feedback;
}
