import { type AdaptiveRaymarchState, createAdaptiveRaymarchState } from '../runtime/adaptiveRaymarchState';
import type { RaysFor } from '../volume/raymarchVolumeMesh';
import { RENDER_PROBE_SCHEMA_VERSION, type RenderProbeSnapshot } from './renderProbeRecords';

export const LONG_FRAME_MS = 34;

/** The stages of one frame whose script time is measured, in the order in which they run. */
const FRAME_STAGES = [
  'readFeatureModelMs',
  'createRendererFeatureViewMs',
  'applyCachedControlSnapshotsMs',
  'syncLiveInputRuntimeStatusMs',
  'runtimeTickMs',
  'applySceneControlsMs',
  'pipelineRenderMs',
] as const;
export type FrameStage = (typeof FRAME_STAGES)[number];

/** Script time of one stage of the frame; the average leans towards the newest frames. */
export interface StageTiming {
  averageMs: number;
  lastMs: number;
  maxMs: number;
  sampleCount: number;
}
export type PerfBreakdown = Record<FrameStage, StageTiming>;

/** Estimates the display's refresh period from the spacing of frame callbacks while the GPU is idle. */
interface DisplayCadenceState {
  lastTickAtMs: number | null;
  readonly samples: Float64Array;
  readonly scratch: Float64Array;
  sampleCount: number;
  nextSampleIndex: number;
  periodMs: number | null;
}

/** A frame that took so long that an audience may have seen it. */
export interface LongFrame {
  durationMs: number;
  atElapsedTimeSeconds: number;
  playbackSessionId: number | null;
}

export interface FrameDrops {
  framesOver16_7Ms: number;
  framesOver25Ms: number;
  framesOver33_3Ms: number;
  framesOver50Ms: number;
  recentLongFramesMs: number[];
}

interface VisibilityChange {
  state: string;
  atWallTimeMs: number;
}

export type RendererMode = 'webgpu' | 'webgl';

interface RendererModeChange {
  mode: RendererMode;
  atElapsedTimeSeconds: number;
  atWallTimeMs: number;
}

/** How the picture was doing at the moment a playback ended that should have gone on. */
interface PlaybackIssue {
  reason: 'premature' | 'interrupted';
  playbackSessionId: number;
  atElapsedTimeSeconds: number;
  averageFrameTimeMs: number;
  worstFrameTimeMs: number;
  longFrameCount: number;
  lastLongFrame: LongFrame | null;
  lastVisibilityChange: VisibilityChange | null;
  rendererMode: RendererMode | null;
  lastRendererModeChange: RendererModeChange | null;
}

/** The feature pipeline's own account of itself, as the surface last read it; null where it has no such figure. */
export interface EngineDiagnostics {
  sourceGeneration: number | null;
  workerGeneration: number | null;
  timelineRevision: number | null;
  processingRevision: number | null;
  topologyRevision: number | null;
  state: string | null;
  reason: string | null;
  phase: string | null;
  latestAcceptedFrameId: number | null;
  latestObservationTimeSeconds: number | null;
  latestObservationAgeMs: number | null;
  latestObservationStale: boolean | null;
  sourceBootstrapCount: number | null;
  workerProcessingMs: number | null;
  rejectedPacketCount: number | null;
  queueDepth: number | null;
  staleAcknowledgementCount: number | null;
  naturalRingdownActive?: boolean | null;
  renderAuthorityRevoked: boolean | null;
  rejectedModelReason?: string | null;
}

/** What is being drawn and how: the method, its budget, and how far the GPU has followed the sound. */
export interface RenderDiagnostics {
  visualizationMethod: string | null;
  qualityPreset: string | null;
  traaEnabled: boolean;
  bloomAllowed: boolean;
  bloomEnabled: boolean;
  raymarchStepBudget: number;
  requestedRaymarchSteps: number;
  effectiveRaymarchSteps: number;
  adaptiveRaymarchActive: boolean;
  adaptiveStepDownCount: number;
  adaptiveStepUpCount: number;
  targetFps: number;
  targetFrameTimeMs: number;
  familyCount: number;
  shellCount: number;
  materialOutputVisible: boolean;
  renderAuthority: boolean;
  uploadedFamilyCount: number;
  uploadedShellCount: number;
  basisCompileCount: number;
  observationUploadCount: number;
  preparationCompileCount?: number;
  derivedTextureBytes: number;
  latestAcceptedEndSample: number | null;
  observerConsumedEndSample: number | null;
  observerBakeExecuted: boolean;
  observerAdvanced: boolean;
  observerStepCount: number;
  observerStepIndex: number | null;
  observerHasHistory: boolean;
  observationHistory: object | null;
  observationDiscontinuity: object | null;
  presentationFailure: string | null;
  presentationReady?: boolean;
  preparationPending?: boolean;
  preparationError?: string | null;
  spectralPresentationEnabled: boolean;
  renderProbeSchemaVersion: string;
  renderProbeSnapshot: RenderProbeSnapshot | null;
  /** Nothing fills this yet; the probe then reports its material metrics as unavailable. */
  materialProbe: Record<string, unknown> | null;
}

/** Identity and age of the observation that the picture shows. */
export interface ModalFreshness {
  frameId: number | null;
  sourcePhase: string | null;
  familyCount: number;
  shellCount: number;
  endSample: number | null;
  inputEndSample: number | null;
  preparationDelayFrames: number | null;
  observationTimeSeconds: number | null;
  normalizationEnergy: number | null;
  observationAgeMs: number | null;
  renderSubmittedAtMs: number | null;
  frameSemanticSource: string | null;
  frameSemanticFresh: boolean;
  frameSemanticReused: boolean;
  responseEnvelope: number;
  accentEnvelope: number;
  motionSignal: number;
  scaleSignal: number;
  bloomResponseSignal: number;
}

export interface PostProcessDiagnostics {
  traaNodeActive: boolean;
  bloomPassPresent: boolean;
  bloomComposeEnabled: boolean;
  smaaGraphEnabled: boolean;
  temporalHistoryBlend: number | null;
  temporalHistoryGraphEnabled: boolean | null;
}

/** Size of the canvas, in layout pixels and in the pixels that are really drawn. */
export interface RenderSurface {
  cssWidth: number;
  cssHeight: number;
  backingWidth: number;
  backingHeight: number;
  backingMegapixels: number;
  pixelRatio: number;
}

/** While the operator works the controls, slow frames are the interface's doing and move no ladder. */
export interface UiInteractionDiagnostics {
  active: boolean;
  holdUntilWallTimeMs: number;
  suppressedAdaptivePressureFrameCount: number;
  lastSource: string | null;
  lastKind: string | null;
}

/**
 * What a GPU that can't keep up has given up so that the picture follows the sound: detail of the drawing,
 * and observations that a newer one stood for.
 */
export interface SlowGpuDiagnostics {
  /** Null while the GPU keeps up and nothing is governed. */
  reason: 'software-adapter' | 'observation-backlog' | null;
  targetFps: number | null;
  smaaGivenUp: boolean;
  /** The drawn size as a share of the canvas's own, on each side. */
  sizeScale: number;
  stepLimit: number | null;
  raysFor: RaysFor;
  /** Observations that were never baked because a newer one stood for them. */
  overtakenObservationCount: number;
  /** Observer clock steps that were taken together with the one after them. */
  mergedStepCount: number;
}

/** Everything one render surface knows about its own frames. The loop writes it in place, frame by frame. */
export interface RuntimeDiagnostics {
  completedFrameCount: number;
  /** From the sound's arrival at the analysis to the finished frame that shows it; null while none is shown. */
  pictureLagMs: number | null;
  activeFrameCount: number;
  averageFrameTimeMs: number;
  smoothedFrameTimeMs: number;
  lastFrameTimeMs: number;
  lastFrameCostMs: number;
  lastFrameStartedAtMs: number | null;
  lastCompletedFrameAtMs: number | null;
  displayCadence: DisplayCadenceState;
  worstFrameTimeMs: number;
  longFrameCount: number;
  currentPixelRatio: number;
  basePixelRatio: number;
  lastLongFrame: LongFrame | null;
  lastVisibilityChange: VisibilityChange | null;
  rendererMode: RendererMode | null;
  lastRendererModeChange: RendererModeChange | null;
  lastPlaybackIssue: PlaybackIssue | null;
  frameDrops: FrameDrops;
  perfBreakdown: PerfBreakdown;
  engine: EngineDiagnostics;
  render: RenderDiagnostics;
  modalFreshness: ModalFreshness;
  postProcess: PostProcessDiagnostics;
  renderSurface: RenderSurface;
  adaptiveRaymarch: AdaptiveRaymarchState;
  slowGpu: SlowGpuDiagnostics;
  uiInteraction: UiInteractionDiagnostics;
  /** Frames that would have looked exactly like the one before and were therefore not drawn. */
  unchangedFrameCount: number;
  perfLastPublishedAtMs: number;
}

const CADENCE_SAMPLES = 64;

function createDisplayCadenceState(): DisplayCadenceState {
  return {
    lastTickAtMs: null,
    samples: new Float64Array(CADENCE_SAMPLES),
    scratch: new Float64Array(CADENCE_SAMPLES),
    sampleCount: 0,
    nextSampleIndex: 0,
    periodMs: null,
  };
}

export function createModalFreshnessRecord(): ModalFreshness {
  return {
    frameId: null,
    sourcePhase: null,
    familyCount: 0,
    shellCount: 0,
    endSample: null,
    inputEndSample: null,
    preparationDelayFrames: null,
    observationTimeSeconds: null,
    normalizationEnergy: null,
    observationAgeMs: null,
    renderSubmittedAtMs: null,
    frameSemanticSource: null,
    frameSemanticFresh: false,
    frameSemanticReused: false,
    responseEnvelope: 0,
    accentEnvelope: 0,
    motionSignal: 0,
    scaleSignal: 0,
    bloomResponseSignal: 0,
  };
}

const createPerfBreakdown = () =>
  Object.fromEntries(
    FRAME_STAGES.map((stage) => [stage, { averageMs: 0, lastMs: 0, maxMs: 0, sampleCount: 0 }]),
  ) as PerfBreakdown;

const createEngineDiagnostics = (): EngineDiagnostics => ({
  sourceGeneration: 0,
  workerGeneration: 0,
  timelineRevision: 0,
  processingRevision: 0,
  topologyRevision: 0,
  state: 'none',
  reason: null,
  phase: 'idle',
  latestAcceptedFrameId: 0,
  latestObservationTimeSeconds: null,
  latestObservationAgeMs: null,
  latestObservationStale: false,
  sourceBootstrapCount: 0,
  workerProcessingMs: null,
  rejectedPacketCount: 0,
  queueDepth: 0,
  staleAcknowledgementCount: 0,
  renderAuthorityRevoked: false,
});

const createRenderDiagnostics = (): RenderDiagnostics => ({
  visualizationMethod: null,
  qualityPreset: null,
  traaEnabled: false,
  bloomAllowed: false,
  bloomEnabled: false,
  raymarchStepBudget: 0,
  requestedRaymarchSteps: 0,
  effectiveRaymarchSteps: 0,
  adaptiveRaymarchActive: false,
  adaptiveStepDownCount: 0,
  adaptiveStepUpCount: 0,
  targetFps: 60,
  targetFrameTimeMs: 1000 / 60,
  familyCount: 0,
  shellCount: 0,
  materialOutputVisible: false,
  renderAuthority: false,
  uploadedFamilyCount: 0,
  uploadedShellCount: 0,
  basisCompileCount: 0,
  observationUploadCount: 0,
  derivedTextureBytes: 0,
  latestAcceptedEndSample: null,
  observerConsumedEndSample: null,
  observerBakeExecuted: false,
  observerAdvanced: false,
  observerStepCount: 0,
  observerStepIndex: null,
  observerHasHistory: false,
  observationHistory: null,
  observationDiscontinuity: null,
  presentationFailure: null,
  spectralPresentationEnabled: false,
  renderProbeSchemaVersion: RENDER_PROBE_SCHEMA_VERSION,
  renderProbeSnapshot: null,
  materialProbe: null,
});

export const createSlowGpuDiagnostics = (): SlowGpuDiagnostics => ({
  reason: null,
  targetFps: null,
  smaaGivenUp: false,
  sizeScale: 1,
  stepLimit: null,
  raysFor: 'pixels',
  overtakenObservationCount: 0,
  mergedStepCount: 0,
});

export function createRuntimeDiagnostics(): RuntimeDiagnostics {
  return {
    completedFrameCount: 0,
    pictureLagMs: null,
    activeFrameCount: 0,
    averageFrameTimeMs: 0,
    smoothedFrameTimeMs: 0,
    lastFrameTimeMs: 0,
    lastFrameCostMs: 0,
    lastFrameStartedAtMs: null,
    lastCompletedFrameAtMs: null,
    displayCadence: createDisplayCadenceState(),
    worstFrameTimeMs: 0,
    longFrameCount: 0,
    currentPixelRatio: 1,
    basePixelRatio: 1,
    lastLongFrame: null,
    lastVisibilityChange: null,
    rendererMode: null,
    lastRendererModeChange: null,
    lastPlaybackIssue: null,
    frameDrops: {
      framesOver16_7Ms: 0,
      framesOver25Ms: 0,
      framesOver33_3Ms: 0,
      framesOver50Ms: 0,
      recentLongFramesMs: [],
    },
    perfBreakdown: createPerfBreakdown(),
    engine: createEngineDiagnostics(),
    render: createRenderDiagnostics(),
    modalFreshness: createModalFreshnessRecord(),
    postProcess: {
      traaNodeActive: false,
      bloomPassPresent: false,
      bloomComposeEnabled: false,
      smaaGraphEnabled: false,
      temporalHistoryBlend: null,
      temporalHistoryGraphEnabled: null,
    },
    renderSurface: {
      cssWidth: 0,
      cssHeight: 0,
      backingWidth: 0,
      backingHeight: 0,
      backingMegapixels: 0,
      pixelRatio: 1,
    },
    adaptiveRaymarch: createAdaptiveRaymarchState(),
    slowGpu: createSlowGpuDiagnostics(),
    uiInteraction: {
      active: false,
      holdUntilWallTimeMs: 0,
      suppressedAdaptivePressureFrameCount: 0,
      lastSource: null,
      lastKind: null,
    },
    unchangedFrameCount: 0,
    perfLastPublishedAtMs: Number.NEGATIVE_INFINITY,
  };
}
