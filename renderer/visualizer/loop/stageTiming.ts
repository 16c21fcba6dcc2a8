import type { FrameStage, RuntimeDiagnostics, StageTiming } from '../diagnostics/runtimeDiagnostics';
import type { FrameTimeBucket, StageAttribution } from './performanceHudSnapshot';

const SMOOTHING = 0.2;

const STAGE_BUCKETS: Record<FrameStage, 'engine' | 'control' | 'render'> = {
  readFeatureModelMs: 'engine',
  createRendererFeatureViewMs: 'engine',
  applyCachedControlSnapshotsMs: 'control',
  syncLiveInputRuntimeStatusMs: 'control',
  runtimeTickMs: 'control',
  applySceneControlsMs: 'control',
  pipelineRenderMs: 'render',
};

export function recordStageTiming(
  diagnostics: Pick<RuntimeDiagnostics, 'perfBreakdown'>,
  stage: FrameStage,
  durationMs: number,
): void {
  const timing = diagnostics.perfBreakdown[stage];
  if (!timing || !Number.isFinite(durationMs)) return;
  const lastMs = Math.max(0, durationMs);
  timing.averageMs =
    timing.sampleCount === 0 ? lastMs : timing.averageMs + (lastMs - timing.averageMs) * SMOOTHING;
  timing.lastMs = lastMs;
  timing.maxMs = Math.max(timing.maxMs, lastMs);
  timing.sampleCount += 1;
}

/** Runs one stage of the frame and notes how long script was busy with it. */
export function timeStage<Result>(
  diagnostics: Pick<RuntimeDiagnostics, 'perfBreakdown'>,
  stage: FrameStage,
  run: () => Result,
): Result {
  const startedAtMs = performance.now();
  const result = run();
  recordStageTiming(diagnostics, stage, performance.now() - startedAtMs);
  return result;
}

/** Tells which part of the frame takes the most time. */
export function attributeFrameTime(
  { smoothedFrameTimeMs }: Pick<RuntimeDiagnostics, 'smoothedFrameTimeMs'>,
  perfBreakdown: Partial<Record<FrameStage, Pick<StageTiming, 'averageMs'>>>,
): StageAttribution {
  const spent = { engine: 0, control: 0, render: 0 };
  for (const [stage, timing] of Object.entries(perfBreakdown)) {
    spent[STAGE_BUCKETS[stage as FrameStage]] += timing.averageMs;
  }
  const measuredCpuMs = spent.engine + spent.control + spent.render;
  const unattributedFrameMs = Math.max(0, smoothedFrameTimeMs - measuredCpuMs);
  const buckets: [FrameTimeBucket, number][] = [
    ['unattributed', unattributedFrameMs],
    ['render', spent.render],
    ['analysis', 0],
    ['control', spent.control],
    ['engine', spent.engine],
  ];
  return {
    analysisCpuMs: 0,
    engineCpuMs: spent.engine,
    controlCpuMs: spent.control,
    renderCpuMs: spent.render,
    measuredCpuMs,
    unattributedFrameMs,
    dominantBucket: buckets.reduce((most, bucket) => (bucket[1] > most[1] ? bucket : most))[0],
  };
}
