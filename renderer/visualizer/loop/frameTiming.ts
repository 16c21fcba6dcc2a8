import { LONG_FRAME_MS, type RuntimeDiagnostics } from '../diagnostics/runtimeDiagnostics';

const RECENT_LONG_FRAMES = 8;
const SMOOTHING = 0.25;

/** Shorter rests belong to the rhythm: a fast display shows some steps of the sound twice. */
const REST_MS = 250;

const DROP_BINS = [
  [16.7, 'framesOver16_7Ms'],
  [25, 'framesOver25Ms'],
  [33.3, 'framesOver33_3Ms'],
  [50, 'framesOver50Ms'],
] as const;

interface FrameCompletion {
  completedAtMs: number;
  /** When the frame's work began; left out where the GPU's completion can't be measured. */
  startedAtMs?: number | null;
  /** The frame clock's time of the frame, in seconds. */
  time: number;
  status: { readonly isPlaying?: boolean; readonly playbackSessionId?: number | null } | null;
}

/** Takes a finished frame into the statistics of its surface. */
export function recordFrameCompletion(
  diagnostics: RuntimeDiagnostics,
  { completedAtMs, startedAtMs = null, time, status }: FrameCompletion,
): void {
  const previousMs = diagnostics.lastCompletedFrameAtMs;
  if (!Number.isFinite(completedAtMs) || (previousMs !== null && completedAtMs <= previousMs)) return;
  diagnostics.lastCompletedFrameAtMs = completedAtMs;
  diagnostics.completedFrameCount += 1;

  // Frames may overlap: the GPU turns to this one only when the one before is done.
  const gpuFreeAtMs = startedAtMs === null ? null : Math.max(startedAtMs, previousMs ?? startedAtMs);
  diagnostics.lastFrameCostMs =
    gpuFreeAtMs !== null && completedAtMs >= gpuFreeAtMs ? completedAtMs - gpuFreeAtMs : 0;

  if (previousMs === null) return;
  const frameTimeMs = completedAtMs - previousMs;
  diagnostics.lastFrameTimeMs = frameTimeMs;
  diagnostics.smoothedFrameTimeMs =
    diagnostics.smoothedFrameTimeMs === 0
      ? frameTimeMs
      : diagnostics.smoothedFrameTimeMs + (frameTimeMs - diagnostics.smoothedFrameTimeMs) * SMOOTHING;
  diagnostics.worstFrameTimeMs = Math.max(diagnostics.worstFrameTimeMs, frameTimeMs);

  const { frameDrops } = diagnostics;
  for (const [thresholdMs, bin] of DROP_BINS) if (frameTimeMs > thresholdMs) frameDrops[bin] += 1;

  if (frameTimeMs >= LONG_FRAME_MS) {
    diagnostics.longFrameCount += 1;
    diagnostics.lastLongFrame = {
      durationMs: frameTimeMs,
      atElapsedTimeSeconds: time,
      playbackSessionId: status?.playbackSessionId ?? null,
    };
    frameDrops.recentLongFramesMs.push(frameTimeMs);
    if (frameDrops.recentLongFramesMs.length > RECENT_LONG_FRAMES) frameDrops.recentLongFramesMs.shift();
  }
  if (status?.isPlaying) {
    diagnostics.activeFrameCount += 1;
    diagnostics.averageFrameTimeMs +=
      (frameTimeMs - diagnostics.averageFrameTimeMs) / diagnostics.activeFrameCount;
  }
}

/** A picture that rests may take its time, which says nothing of the frames that move. */
export function recordRestingFrame(diagnostics: RuntimeDiagnostics): void {
  diagnostics.completedFrameCount += 1;
  diagnostics.lastCompletedFrameAtMs = null;
  diagnostics.lastFrameStartedAtMs = null;
}

/** The time in which nothing was drawn because nothing had changed is no frame time. */
export function forgetRest(diagnostics: RuntimeDiagnostics, startedAtMs: number): void {
  const { lastCompletedFrameAtMs } = diagnostics;
  if (lastCompletedFrameAtMs === null || startedAtMs - lastCompletedFrameAtMs < REST_MS) return;
  diagnostics.lastCompletedFrameAtMs = null;
  diagnostics.lastFrameStartedAtMs = null;
}
