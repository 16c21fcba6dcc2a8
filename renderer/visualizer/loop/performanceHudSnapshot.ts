import type {
  EngineDiagnostics,
  FrameDrops,
  ModalFreshness,
  PerfBreakdown,
  RendererMode,
  RenderSurface,
  SlowGpuDiagnostics,
} from '../diagnostics/runtimeDiagnostics';

/** Where script time is spent; what no stage accounts for is the GPU's and the page's. */
export type FrameTimeBucket = 'unattributed' | 'render' | 'analysis' | 'control' | 'engine';

export interface StageAttribution {
  analysisCpuMs: number;
  engineCpuMs: number;
  controlCpuMs: number;
  renderCpuMs: number;
  measuredCpuMs: number;
  unattributedFrameMs: number;
  dominantBucket: FrameTimeBucket;
}

/**
 * The figures that the performance display shows, handed over a few times a second while it is open. What only drawn
 * frames can tell is null until there are some.
 */
export interface PerformanceHudSnapshot {
  fps: number | null;
  smoothedFrameTimeMs: number | null;
  currentPixelRatio: number;
  basePixelRatio: number;
  rendererMode: RendererMode | null;
  visualizationMethod: string | null;
  qualityPreset: string | null;
  targetFps: number;
  traaEnabled: boolean;
  smaaEnabled: boolean;
  temporalHistoryBlend: number | null;
  requestedRaymarchSteps: number;
  effectiveRaymarchSteps: number;
  adaptiveRaymarchActive: boolean;
  slowGpu: SlowGpuDiagnostics;
  frameDrops: Omit<FrameDrops, 'recentLongFramesMs'>;
  perfBreakdown: Partial<PerfBreakdown>;
  stageAttribution: StageAttribution;
  engineCounters: EngineDiagnostics | null;
  renderSurface: RenderSurface | null;
  modalFreshness: ModalFreshness | null;
  modalVarietyAudit: unknown;
}
