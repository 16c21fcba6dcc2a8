import {
  buildPerformanceSnapshot,
  cloneModalFreshness,
  clonePerfBreakdown,
  framesPerSecond,
  type PerformanceSnapshot,
} from '../diagnostics/performanceSnapshot';
import type { RuntimeDiagnostics } from '../diagnostics/runtimeDiagnostics';
import type { PerformanceHudSnapshot } from './performanceHudSnapshot';
import { attributeFrameTime } from './stageTiming';

const HUD_INTERVAL_MS = 150;
const METRICS_INTERVAL_MS = 250;

interface PerformanceHudState {
  lastPublishedAtMs: number;
  wasPublishing: boolean;
}

export const createPerformanceHudState = (): PerformanceHudState => ({
  lastPublishedAtMs: Number.NEGATIVE_INFINITY,
  wasPublishing: false,
});

function buildPerformanceHudSnapshot(diagnostics: RuntimeDiagnostics): PerformanceHudSnapshot {
  const { render, postProcess, smoothedFrameTimeMs } = diagnostics;
  const hasDrawn = smoothedFrameTimeMs > 0;
  const { recentLongFramesMs: _recent, ...frameDrops } = diagnostics.frameDrops;
  const perfBreakdown = clonePerfBreakdown(diagnostics.perfBreakdown);
  return {
    fps: hasDrawn ? framesPerSecond(smoothedFrameTimeMs) : null,
    smoothedFrameTimeMs: hasDrawn ? smoothedFrameTimeMs : null,
    currentPixelRatio: diagnostics.currentPixelRatio,
    basePixelRatio: diagnostics.basePixelRatio,
    rendererMode: diagnostics.rendererMode,
    visualizationMethod: render.visualizationMethod,
    qualityPreset: render.qualityPreset,
    targetFps: render.targetFps,
    traaEnabled: render.traaEnabled,
    smaaEnabled: postProcess.smaaGraphEnabled,
    temporalHistoryBlend: postProcess.temporalHistoryBlend,
    requestedRaymarchSteps: render.requestedRaymarchSteps,
    effectiveRaymarchSteps: render.effectiveRaymarchSteps,
    adaptiveRaymarchActive: render.adaptiveRaymarchActive,
    slowGpu: { ...diagnostics.slowGpu },
    frameDrops,
    perfBreakdown,
    stageAttribution: attributeFrameTime(diagnostics, perfBreakdown),
    engineCounters: { ...diagnostics.engine },
    renderSurface: hasDrawn ? { ...diagnostics.renderSurface } : null,
    modalFreshness: cloneModalFreshness(diagnostics.modalFreshness),
    modalVarietyAudit: null,
  };
}

/** Hands the performance display its figures when they are due; answers them, or null. */
export function publishPerformanceHudSnapshot({
  runtimeDiagnostics,
  onPerformanceHudSnapshotChange,
  performanceHudState,
  nowMs = performance.now(),
  intervalMs = HUD_INTERVAL_MS,
}: {
  runtimeDiagnostics: RuntimeDiagnostics;
  onPerformanceHudSnapshotChange: ((snapshot: PerformanceHudSnapshot | null) => void) | null | undefined;
  performanceHudState: PerformanceHudState;
  nowMs?: number;
  intervalMs?: number;
}): PerformanceHudSnapshot | null {
  if (!onPerformanceHudSnapshotChange || nowMs - performanceHudState.lastPublishedAtMs < intervalMs) {
    return null;
  }
  performanceHudState.lastPublishedAtMs = nowMs;
  const snapshot = buildPerformanceHudSnapshot(runtimeDiagnostics);
  onPerformanceHudSnapshotChange(snapshot);
  return snapshot;
}

/** Puts the surface's figures on the page, where other processes read them; answers them, or null when not due. */
export function publishPerformanceSnapshot(
  diagnostics: RuntimeDiagnostics | null | undefined,
  { publishIntervalMs = METRICS_INTERVAL_MS, force = false } = {},
): PerformanceSnapshot | null {
  if (typeof window === 'undefined' || !diagnostics) return null;
  const nowMs = performance.now();
  if (!force && nowMs - diagnostics.perfLastPublishedAtMs < publishIntervalMs) return null;
  diagnostics.perfLastPublishedAtMs = nowMs;
  globalThis.__tesselPerfMetrics = buildPerformanceSnapshot(diagnostics);
  return globalThis.__tesselPerfMetrics;
}
