import type { PostNodes } from './postNodes';

/** The frames after a jump for which the history would show what is gone. */
const CUT_FRAMES = 2;

type History = PostNodes | null | undefined;

/** Draws the next frames without history; false where there is none. */
export function cutTemporalHistory(postNodes: History, frames: number): boolean {
  if (!postNodes?.traaNode) return false;
  postNodes.temporalHistoryBlendUniform.value = 0;
  postNodes.temporalHistoryCutFramesRemaining = Math.max(
    postNodes.temporalHistoryCutFramesRemaining,
    1,
    Math.round(frames),
  );
  return true;
}

export function cutTemporalHistoryForCamera(postNodes: History, frames = CUT_FRAMES): boolean {
  return cutTemporalHistory(postNodes, frames);
}

export function cutTemporalHistoryForContent(postNodes: History, frames = CUT_FRAMES): boolean {
  return cutTemporalHistory(postNodes, frames);
}

/** Holds the history off until the picture moves again. */
export function finalizeVisualIdle(postNodes: History, frames = CUT_FRAMES): boolean {
  if (!postNodes) return false;
  postNodes.visualIdleFinalized = true;
  return cutTemporalHistory(postNodes, frames);
}

/** Lets the history return; true when it had been held off. */
export function resumeFromVisualIdle(postNodes: History): boolean {
  const wasIdle = postNodes?.visualIdleFinalized === true;
  if (postNodes) postNodes.visualIdleFinalized = false;
  return wasIdle;
}

/** Counts a drawn frame; true when the next one mixes its history otherwise. */
export function advanceTemporalHistoryBlend(postNodes: History): boolean {
  if (!postNodes) return false;
  const blend = postNodes.temporalHistoryBlendUniform;
  const remaining = postNodes.temporalHistoryCutFramesRemaining;
  if (postNodes.visualIdleFinalized) {
    const changed = blend.value !== 0 || remaining <= 0;
    blend.value = 0;
    postNodes.temporalHistoryCutFramesRemaining = Math.max(1, remaining);
    return changed;
  }
  const next = remaining > 1 ? 0 : 1;
  const changed = blend.value !== next;
  postNodes.temporalHistoryCutFramesRemaining = Math.max(0, remaining - 1);
  blend.value = next;
  return changed;
}
