import type { RendererFeatureFrame } from '#engine';
import { normalizeRenderSurface } from '../diagnostics/performanceSnapshot';
import type { ObservedRuntimeState } from '../diagnostics/renderProbeSnapshot';
import type { RendererMode, RuntimeDiagnostics } from '../diagnostics/runtimeDiagnostics';
import type { SurfaceControls } from '../runtime/controlApplication';
import type { RaymarchRuntimeState } from '../runtime/raymarchRuntimeState';
import type { SourceStatus } from './frameClocks';

export interface SurfaceSize {
  readonly width: number;
  readonly height: number;
}

/** As much of a renderer as the diagnostics describe. */
interface DescribedRenderer {
  readonly backend?: object | null;
  readonly domElement?: { readonly width: number; readonly height: number } | null;
  getPixelRatio(): number;
}

/** The memories of a loop that outlive its instrument. */
interface FrameDiagnosticsRefs {
  readonly runtimeDiagnosticsRef: { current: RuntimeDiagnostics };
  readonly lastAudioIssueSignatureRef: { current: string | null };
}

export const readRendererMode = ({ backend }: Pick<DescribedRenderer, 'backend'>): RendererMode =>
  (backend as { isWebGLBackend?: boolean } | null)?.isWebGLBackend ? 'webgl' : 'webgpu';

function recordRenderSurface(
  diagnostics: Pick<RuntimeDiagnostics, 'renderSurface'>,
  {
    cssWidth,
    cssHeight,
    targetPixelRatio,
    gl,
  }: {
    cssWidth?: number;
    cssHeight?: number;
    targetPixelRatio?: number;
    gl: Pick<DescribedRenderer, 'domElement'>;
  },
): void {
  const lengthOr = (value: number | undefined, fallback: number) =>
    Number.isFinite(value) && value! >= 0 ? value! : fallback;
  const width = lengthOr(cssWidth, 0);
  const height = lengthOr(cssHeight, 0);
  const pixelRatio = lengthOr(targetPixelRatio, 1);
  diagnostics.renderSurface = normalizeRenderSurface({
    cssWidth: width,
    cssHeight: height,
    pixelRatio,
    backingWidth: lengthOr(gl.domElement?.width, width * pixelRatio),
    backingHeight: lengthOr(gl.domElement?.height, height * pixelRatio),
  });
}

/** Remembers how the picture was doing when a playback ended that should have gone on; once for each. */
function recordPlaybackIssue(
  diagnostics: RuntimeDiagnostics,
  status: SourceStatus | null,
  time: number,
  lastSignature: { current: string | null },
): void {
  const reason = status?.lastPlaybackEndReason;
  const playback = status?.lastPlaybackDiagnostics;
  if ((reason !== 'premature' && reason !== 'interrupted') || playback?.playbackSessionId == null) return;
  const { playbackSessionId, endedAtContextTimeSeconds = 'na' } = playback;
  const signature = `${reason}:${playbackSessionId}:${endedAtContextTimeSeconds}`;
  if (signature === lastSignature.current) return;
  lastSignature.current = signature;
  diagnostics.lastPlaybackIssue = {
    reason,
    playbackSessionId,
    atElapsedTimeSeconds: time,
    averageFrameTimeMs: diagnostics.averageFrameTimeMs,
    worstFrameTimeMs: diagnostics.worstFrameTimeMs,
    longFrameCount: diagnostics.longFrameCount,
    lastLongFrame: diagnostics.lastLongFrame,
    lastVisibilityChange: diagnostics.lastVisibilityChange,
    rendererMode: diagnostics.rendererMode,
    lastRendererModeChange: diagnostics.lastRendererModeChange,
  };
}

/** Notes what a frame begins with: the renderer, the canvas, and a playback that went wrong. */
export function beginFrameDiagnostics({
  surfaceSize,
  canvasPixelRatio,
  controls,
  status,
  time,
  gl,
  renderLoopRefs,
}: {
  surfaceSize: SurfaceSize | null | undefined;
  /** The canvas's own ratio, where a slow GPU may draw with less. */
  canvasPixelRatio?: number;
  controls: Pick<SurfaceControls, 'suppressPlaybackTelemetry'>;
  status: SourceStatus | null;
  time: number;
  gl: DescribedRenderer;
  renderLoopRefs: FrameDiagnosticsRefs;
}): {
  suppressPlaybackTelemetryActive: boolean;
  rendererMode: RendererMode;
  runtimeDiagnostics: RuntimeDiagnostics;
} {
  const runtimeDiagnostics = renderLoopRefs.runtimeDiagnosticsRef.current;
  const rendererMode = readRendererMode(gl);
  if (runtimeDiagnostics.rendererMode !== rendererMode) {
    runtimeDiagnostics.rendererMode = rendererMode;
    runtimeDiagnostics.lastRendererModeChange = {
      mode: rendererMode,
      atElapsedTimeSeconds: time,
      atWallTimeMs: performance.now(),
    };
  }
  const pixelRatio = gl.getPixelRatio();
  runtimeDiagnostics.currentPixelRatio = pixelRatio;
  runtimeDiagnostics.basePixelRatio = canvasPixelRatio ?? pixelRatio;
  recordRenderSurface(runtimeDiagnostics, {
    cssWidth: surfaceSize?.width,
    cssHeight: surfaceSize?.height,
    targetPixelRatio: pixelRatio,
    gl,
  });
  recordPlaybackIssue(runtimeDiagnostics, status, time, renderLoopRefs.lastAudioIssueSignatureRef);
  return {
    suppressPlaybackTelemetryActive:
      controls.suppressPlaybackTelemetry === true && status?.isPlaying === true,
    rendererMode,
    runtimeDiagnostics,
  };
}

/** Notes which sound the frame is about to show, and how old it is. */
export function recordModalFreshness(
  { modalFreshness, engine }: Pick<RuntimeDiagnostics, 'modalFreshness' | 'engine'>,
  frame: RendererFeatureFrame | null,
): void {
  const { topology, observation } = frame ?? {};
  const energy = observation?.normalizationEnergy;
  Object.assign(modalFreshness, {
    frameId: observation?.frameId ?? null,
    sourcePhase: observation?.sourcePhase ?? null,
    endSample: observation?.endSample ?? null,
    inputEndSample: observation?.inputEndSample ?? null,
    preparationDelayFrames: observation?.preparationDelayFrames ?? null,
    familyCount: topology?.familyCount ?? 0,
    shellCount: topology?.shellCount ?? 0,
    observationTimeSeconds: observation && topology ? observation.endSample / topology.sampleRate : null,
    normalizationEnergy: observation ? (Number.isFinite(energy) && energy! >= 0 ? energy! : 0) : null,
    observationAgeMs: engine.latestObservationAgeMs ?? null,
    renderSubmittedAtMs: performance.now(),
  } satisfies Partial<typeof modalFreshness>);
}

const ENVELOPES = [
  'responseEnvelope',
  'accentEnvelope',
  'motionSignal',
  'scaleSignal',
  'bloomResponseSignal',
] as const;

export function copyResponseEnvelopes(
  { modalFreshness }: Pick<RuntimeDiagnostics, 'modalFreshness'>,
  runtimeState: Pick<RaymarchRuntimeState, (typeof ENVELOPES)[number]>,
): void {
  for (const envelope of ENVELOPES) {
    const value = runtimeState[envelope];
    modalFreshness[envelope] = Number.isFinite(value) ? value : 0;
  }
}

export function recordFieldSourceCounters(
  { render }: Pick<RuntimeDiagnostics, 'render'>,
  runtimeState: ObservedRuntimeState | null,
): void {
  const field = runtimeState?.fieldSource?.read();
  render.uploadedFamilyCount = field?.topology?.familyCount ?? 0;
  render.uploadedShellCount = field?.topology?.shellCount ?? 0;
  render.basisCompileCount = field?.basisCompileCount ?? 0;
  render.observationUploadCount = field?.observationUploadCount ?? 0;
  render.derivedTextureBytes = field?.textureBytes ?? 0;
  render.preparationCompileCount = runtimeState?.preparationCompileCount ?? 0;
  render.observerConsumedEndSample = runtimeState?.lastBakedFeatureFrame?.observation.endSample ?? null;
}
