/*
 * Turns the diagnostics that the frame loop keeps writing into records of their own that later
 * frames do not change. One path accepts a partial record and fills each gap with a default for
 * publishing; the other copies a full record for audits. Both use the same small copiers. Sections
 * are copied one level deep, with the list of long frames and the stages of the breakdown copied
 * separately because they are nested.
 */
import type { AdaptiveRaymarchState } from '../runtime/adaptiveRaymarchState';
import {
  createModalFreshnessRecord,
  createSlowGpuDiagnostics,
  type EngineDiagnostics,
  type FrameDrops,
  type LongFrame,
  type ModalFreshness,
  type PerfBreakdown,
  type PostProcessDiagnostics,
  type RenderDiagnostics,
  type RenderSurface,
  type RuntimeDiagnostics,
  type SlowGpuDiagnostics,
  type UiInteractionDiagnostics,
} from './runtimeDiagnostics';

/**
 * Frame statistics of one render surface at one moment, published on the page as `__tesselPerfMetrics`.
 * Always a complete new record, so that readers in other processes never see one half written.
 */
export interface PerformanceSnapshot {
  /**
   * Follows from smoothedFrameTimeMs, not from the average or the last frame time.
   */
  fps: number;
  completedFrameCount: number;
  pictureLagMs: number | null;
  smoothedFrameTimeMs: number;
  averageFrameTimeMs: number;
  lastFrameTimeMs: number;
  lastFrameCostMs: number;
  /**
   * The period held by the cadence estimator, or null without one; the estimator itself is not
   * published.
   */
  displayFramePeriodMs: number | null;
  worstFrameTimeMs: number;
  longFrameCount: number;
  lastLongFrame: LongFrame | null;
  frameDrops: FrameDrops;
  engine: EngineDiagnostics | null;
  render: RenderDiagnostics | null;
  postProcess: PostProcessDiagnostics;
  renderSurface: RenderSurface;
  adaptiveRaymarch: AdaptiveRaymarchState | null;
  slowGpu: SlowGpuDiagnostics;
  modalFreshness: ModalFreshness | null;
  uiInteraction: UiInteractionDiagnostics | null;
  unchangedFrameCount: number;
  /**
   * Holds just the stages that the source had; absent ones are not filled with zeros.
   */
  perfBreakdown: Partial<PerfBreakdown>;
}

declare global {
  /** The newest frame statistics of this page's render surface; absent until frames are drawn. */
  var __tesselPerfMetrics: PerformanceSnapshot | undefined;
}

/**
 * The keys of a render surface with values of unknown type, so that each one has to pass finiteOr
 * before it is used.
 */
type LooseSurface = { readonly [K in keyof RenderSurface]?: unknown };

/**
 * Number.isFinite converts nothing, so null, NaN, Infinity and even the string '640' give the
 * fallback.
 */
const finiteOr = (value: unknown, fallback: number) =>
  Number.isFinite(value) ? (value as number) : fallback;

/**
 * Accepts a missing or partly filled surface and returns a complete one. Only the backing sides
 * are rounded; CSS sizes and pixel ratio keep their fractions.
 */
export function normalizeRenderSurface(surface?: LooseSurface | null): RenderSurface {
  const backingWidth = Math.round(finiteOr(surface?.backingWidth, 0));
  const backingHeight = Math.round(finiteOr(surface?.backingHeight, 0));
  // The fallback of -1 stands for "not reported", which keeps a reported 0 apart from a missing
  // value.
  const megapixels = finiteOr(surface?.backingMegapixels, -1);
  // A reported count of zero or more is used as it is. Otherwise it follows from the rounded
  // sides: 639.6 by 480.2 becomes 640 by 480, which is 0.3072 megapixels.
  return {
    cssWidth: finiteOr(surface?.cssWidth, 0),
    cssHeight: finiteOr(surface?.cssHeight, 0),
    backingWidth,
    backingHeight,
    backingMegapixels: megapixels >= 0 ? megapixels : (backingWidth * backingHeight) / 1_000_000,
    pixelRatio: finiteOr(surface?.pixelRatio, 1),
  };
}

/**
 * Builds a new record for each stage, since the loop updates the stage records in place and a
 * shallow copy would go on changing. A missing breakdown gives an empty object, but each stage
 * that is present must hold a record.
 */
export function clonePerfBreakdown(perfBreakdown?: Partial<PerfBreakdown> | null): Partial<PerfBreakdown> {
  const stages = Object.entries(perfBreakdown ?? {});
  return Object.fromEntries(
    stages.map(([stage, { averageMs, lastMs, maxMs, sampleCount }]) => [
      stage,
      { averageMs, lastMs, maxMs, sampleCount },
    ]),
  );
}

export function cloneModalFreshness(record?: Partial<ModalFreshness> | null): ModalFreshness | null {
  if (!record) return null;
  // A blank record serves both as the source of defaults and as the list of allowed fields: what
  // the input lacks keeps its default, and what the blank does not know is dropped.
  const copy = createModalFreshnessRecord();
  for (const field of Object.keys(copy)) {
    // Asks whether the field is there, not whether it has a value, so that an explicit null is
    // copied over the default.
    if (Object.hasOwn(record, field)) {
      Object.assign(copy, { [field]: record[field as keyof ModalFreshness] });
    }
  }
  return copy;
}

/**
 * One level deep: objects nested inside the section are still shared with the original.
 */
const copyOrNull = <T extends object>(record: T | null | undefined): T | null =>
  record ? { ...record } : null;

/** 1000 / the smoothed frame time; 0 before two frames were finished. */
export const framesPerSecond = (smoothedFrameTimeMs: number | undefined) =>
  smoothedFrameTimeMs && smoothedFrameTimeMs > 0 && Number.isFinite(smoothedFrameTimeMs)
    ? 1000 / smoothedFrameTimeMs
    : 0;

/**
 * Fills gaps with ??, which keeps a measured 0 or false. Sections without a sensible blank become
 * null, whereas frameDrops, postProcess and slowGpu are always complete, so readers need no check
 * before reaching into them.
 */
export function buildPerformanceSnapshot(diagnostics: Partial<RuntimeDiagnostics>): PerformanceSnapshot {
  const { frameDrops, postProcess } = diagnostics;
  return {
    fps: framesPerSecond(diagnostics.smoothedFrameTimeMs),
    completedFrameCount: diagnostics.completedFrameCount ?? 0,
    pictureLagMs: diagnostics.pictureLagMs ?? null,
    smoothedFrameTimeMs: diagnostics.smoothedFrameTimeMs ?? 0,
    averageFrameTimeMs: diagnostics.averageFrameTimeMs ?? 0,
    lastFrameTimeMs: diagnostics.lastFrameTimeMs ?? 0,
    lastFrameCostMs: diagnostics.lastFrameCostMs ?? 0,
    displayFramePeriodMs: diagnostics.displayCadence?.periodMs ?? null,
    worstFrameTimeMs: diagnostics.worstFrameTimeMs ?? 0,
    longFrameCount: diagnostics.longFrameCount ?? 0,
    lastLongFrame: copyOrNull(diagnostics.lastLongFrame),
    frameDrops: {
      framesOver16_7Ms: frameDrops?.framesOver16_7Ms ?? 0,
      framesOver25Ms: frameDrops?.framesOver25Ms ?? 0,
      framesOver33_3Ms: frameDrops?.framesOver33_3Ms ?? 0,
      framesOver50Ms: frameDrops?.framesOver50Ms ?? 0,
      recentLongFramesMs: [...(frameDrops?.recentLongFramesMs ?? [])],
    },
    engine: copyOrNull(diagnostics.engine),
    render: copyOrNull(diagnostics.render),
    postProcess: {
      traaNodeActive: postProcess?.traaNodeActive ?? false,
      bloomPassPresent: postProcess?.bloomPassPresent ?? false,
      bloomComposeEnabled: postProcess?.bloomComposeEnabled ?? false,
      smaaGraphEnabled: postProcess?.smaaGraphEnabled ?? false,
      temporalHistoryBlend: postProcess?.temporalHistoryBlend ?? null,
      temporalHistoryGraphEnabled: postProcess?.temporalHistoryGraphEnabled ?? null,
    },
    renderSurface: normalizeRenderSurface(diagnostics.renderSurface),
    adaptiveRaymarch: copyOrNull(diagnostics.adaptiveRaymarch),
    slowGpu: { ...createSlowGpuDiagnostics(), ...diagnostics.slowGpu },
    modalFreshness: cloneModalFreshness(diagnostics.modalFreshness),
    uiInteraction: copyOrNull(diagnostics.uiInteraction),
    unchangedFrameCount: diagnostics.unchangedFrameCount ?? 0,
    perfBreakdown: clonePerfBreakdown(diagnostics.perfBreakdown),
  };
}

/** A copy for audit snapshots. The cadence estimator is the one section that stays shared: it is never shown. */
export function cloneRuntimeDiagnostics(diagnostics: RuntimeDiagnostics): RuntimeDiagnostics {
  const { frameDrops } = diagnostics;
  // The spread comes first and carries the plain values and the shared estimator; the sections
  // named after it replace the references that the spread copied. The render surface is normalized
  // on the way, so its backing sides may differ from the source by rounding.
  return {
    ...diagnostics,
    lastLongFrame: copyOrNull(diagnostics.lastLongFrame),
    lastVisibilityChange: copyOrNull(diagnostics.lastVisibilityChange),
    lastRendererModeChange: copyOrNull(diagnostics.lastRendererModeChange),
    lastPlaybackIssue: copyOrNull(diagnostics.lastPlaybackIssue),
    frameDrops: { ...frameDrops, recentLongFramesMs: [...frameDrops.recentLongFramesMs] },
    engine: { ...diagnostics.engine },
    render: { ...diagnostics.render },
    postProcess: { ...diagnostics.postProcess },
    adaptiveRaymarch: { ...diagnostics.adaptiveRaymarch },
    slowGpu: { ...diagnostics.slowGpu },
    uiInteraction: { ...diagnostics.uiInteraction },
    modalFreshness: cloneModalFreshness(diagnostics.modalFreshness)!,
    renderSurface: normalizeRenderSurface(diagnostics.renderSurface),
    perfBreakdown: clonePerfBreakdown(diagnostics.perfBreakdown) as PerfBreakdown,
  };
}
