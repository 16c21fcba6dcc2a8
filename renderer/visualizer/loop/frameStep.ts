import type { Camera, Object3D } from 'three/webgpu';
import {
  type CompleteAudioFeatureModel,
  isAdaptivePerformanceProfile,
  RAYMARCH_DEFAULTS,
  type RendererFeatureFrame,
} from '#engine';
import { isSoftwareRenderer } from '../../host/softwareAdapter';
import { publishRenderSnapshots } from '../diagnostics/auditSnapshot';
import { resolveGpuCompletionSource } from '../diagnostics/gpuCompletion';
import { mergeRenderDiagnostics } from '../diagnostics/mergeRenderDiagnostics';
import type { RuntimeDiagnostics } from '../diagnostics/runtimeDiagnostics';
import { markRuntimeReady } from '../diagnostics/testReadiness';
import { readSmaaActive, readTemporalHistoryState } from '../post/outputTopology';
import type { OutputMode, PostNodes, PostPipeline } from '../post/postNodes';
import type { AppliedControls } from '../runtime/controlApplication';
import type { RaymarchInstrument } from '../runtime/raymarchInstrument';
import { applyRaymarchStepBudget } from '../runtime/stepBudget';
import { updateAdaptiveRaymarch } from './adaptiveRaymarch';
import { sampleDisplayCadence } from './displayCadence';
import type { FeatureSourceStatus } from './featureView';
import type { ClockReading, ExternalFrameState } from './frameClocks';
import {
  beginFrameDiagnostics,
  copyResponseEnvelopes,
  recordFieldSourceCounters,
  recordModalFreshness,
  type SurfaceSize,
} from './frameDiagnostics';
import { type DrawableFrame, presentFrame, produceEmptyFrame } from './framePresentation';
import { syncLiveInputRuntimeStatus } from './liveInputStatusSync';
import { type LoopContext, replaceControls } from './loopContext';
import {
  createPerformanceHudState,
  publishPerformanceHudSnapshot,
  publishPerformanceSnapshot,
} from './performanceFeeds';
import {
  canShowIdleLogo,
  isCameraRenderDue,
  isPacing,
  isSceneGraphAttached,
  shouldAdvanceFrame,
  shouldRenderPacedFrame,
} from './renderDecision';
import type { FrameState } from './renderLoopProps';
import { timeStage } from './stageTiming';

/** What the canvas tells with each of its callbacks. */
export interface FrameInput {
  readonly scene: Object3D;
  readonly camera: Camera;
  readonly elapsedSeconds: number;
  /** The canvas calls for every display frame, whether or not anybody asked. */
  readonly freeRunning: boolean;
  readonly surfaceSize: SurfaceSize;
  /** Device pixels per layout pixel that the canvas wants; absent where nobody scales it. */
  readonly canvasPixelRatio?: number;
}

/** The frame under way: what its first steps found out for the later ones. */
interface Frame extends DrawableFrame {
  readonly input: FrameInput;
  readonly externalFrame: ExternalFrameState | null;
  readonly isExternalConsumer: boolean;
  readonly isExternalFrameLost: boolean;
  readonly deltaTime: number;
  readonly applied: AppliedControls & { readonly controlsChanged: boolean };
  readonly pipeline: PostPipeline | null;
  readonly postNodes: PostNodes | null;
  readonly suppressPlaybackTelemetryActive: boolean;
}

/** A software adapter spends all of the processor on what it draws, so a resting logo is drawn less often. */
const SOFTWARE_IDLE_FPS = 24;
/** Shorter rests belong to the rhythm: a fast display shows some steps of the sound twice. */
const REST_MS = 250;

const nowMs = () => globalThis.performance?.now() ?? 0;

/** One turn of the loop: finds out whether anything needs drawing, and if so draws it. */
export function runFrame(context: LoopContext, input: FrameInput): void {
  const { producer, requestFrame } = context;
  const diagnostics = context.runtimeDiagnosticsRef.current;
  sampleDisplayCadence(diagnostics, {
    tickAtMs: nowMs(),
    freeRunning: input.freeRunning && producer.measuresGpuCompletion(),
  });
  const instrument = context.instrumentRef.current;
  if (!instrument) return;
  if (!isSceneGraphAttached(instrument.points, input.scene)) {
    producer.detach();
    return;
  }
  const isPreparing = isPreparationUnderWay(instrument);
  if (isPreparing && !mayShowIdleLogo(context, instrument, readLatestModel(context))) {
    requestFrame();
    return;
  }
  if (context.auditFixture.renderFixtureFrame()) return;
  if (!bindGpu(context, diagnostics)) {
    requestFrame();
    return;
  }
  const frame = beginFrame(context, input, instrument, diagnostics, isPreparing);
  if (!frame) return;

  const { externalFrame, isExternalConsumer } = frame;
  const view = isExternalConsumer
    ? {
        featureFrame: externalFrame?.featureFrame ?? null,
        effectiveFrame: externalFrame?.featureFrame ?? null,
      }
    : context.featureViews.resolve({
        featureRuntime: context.featureSourceRef.current,
        runtimeDiagnostics: diagnostics,
      });
  const { featureFrame, effectiveFrame } = view;
  context.auditFixture.observeAuthoritativeFrame(effectiveFrame);
  timeStage(diagnostics, 'syncLiveInputRuntimeStatusMs', () =>
    syncLiveInputRuntimeStatus({
      status: frame.clock.status,
      featureFrame: effectiveFrame,
      featureRuntimeStatus: (context.featureSourceRef.current?.getStatus?.() as FeatureSourceStatus) ?? null,
      liveInputUiState: context.props.liveInputUiState,
      liveInputErrorCode: context.props.liveInputErrorCode,
      setLiveInputRuntimeStatus: context.props.setLiveInputRuntimeStatus,
      renderLoopRefs: context,
    }),
  );
  if (featureFrame && effectiveFrame) renderFeatureFrame(context, frame, effectiveFrame);
  else renderFailClosed(context, frame);
}

const isPreparationUnderWay = ({ runtimeState }: RaymarchInstrument) =>
  runtimeState.preparation !== null && !runtimeState.preparation.settled;

const readLatestModel = ({ featureSourceRef }: LoopContext) =>
  featureSourceRef.current?.readLatestFeatureModel() ?? null;

function mayShowIdleLogo(
  context: LoopContext,
  { runtimeState }: RaymarchInstrument,
  model: CompleteAudioFeatureModel | null,
  status: ClockReading['status'] = context.audioSession.getStatus(),
): boolean {
  return canShowIdleLogo({
    props: context.props,
    hasIdleOverlay: Boolean(runtimeState.idleOverlay),
    hasFeatureModel: model !== null,
    status,
  });
}

/** Whether the GPU is free for a frame of the current renderer. */
function bindGpu({ producer, props: { gl } }: LoopContext, diagnostics: RuntimeDiagnostics): boolean {
  const backend = gl.backend as Parameters<typeof resolveGpuCompletionSource>[0];
  const queue = backend?.device?.queue;
  if (backend?.isWebGPUBackend && typeof queue?.onSubmittedWorkDone !== 'function') {
    throw new Error('Native GPU completion is unavailable');
  }
  if (producer.bindRenderer(gl, resolveGpuCompletionSource(backend))) diagnostics.lastFrameStartedAtMs = null;
  return producer.canProduce();
}

/** Takes in what has changed since the last frame; null when nothing needs drawing. */
function beginFrame(
  context: LoopContext,
  input: FrameInput,
  instrument: RaymarchInstrument,
  diagnostics: RuntimeDiagnostics,
  isPreparing: boolean,
): Frame | null {
  const { props, requestFrame } = context;
  const { runtimeState } = instrument;
  const startedAtMs = nowMs();
  const hasDrainedControls = !isPreparing && takeQueuedControls(context);
  const pipeline = props.ensurePipeline();
  if (!isPreparing) takeLiveControls(context);
  takeCameraSignal(context);

  const isExternalConsumer = props.audioFeatureAuthorityRole === 'external-consumer';
  const candidate = isExternalConsumer ? props.externalFrameRef?.current : null;
  const externalFrame = candidate?.featureFrame ? candidate : null;
  const isExternalFrameLost = isExternalConsumer && !externalFrame && context.externalClock.hasAppliedFrame;
  const clock = isExternalConsumer
    ? context.externalClock.read({ externalFrameState: externalFrame })
    : context.sessionClock.read({ elapsedSeconds: input.elapsedSeconds });

  const pacingFps = resolvePacingFps(context, instrument, isExternalConsumer);
  if (!isPacing(pacingFps)) context.accumulatedPacedDelta = 0;
  else if (Number.isFinite(clock.deltaTime) && clock.deltaTime > 0) {
    context.accumulatedPacedDelta += clock.deltaTime;
  }

  const { suppressPlaybackTelemetryActive } = beginFrameDiagnostics({
    surfaceSize: input.surfaceSize,
    canvasPixelRatio: input.canvasPixelRatio,
    controls: context.appliedControls,
    status: clock.status,
    time: clock.time,
    gl: props.gl,
    renderLoopRefs: context,
  });
  feedPerformanceHud(context, diagnostics);

  const applied = timeStage(diagnostics, 'applyCachedControlSnapshotsMs', () =>
    instrument.applyControls({
      renderer: props.gl,
      controls: context.appliedControls,
      output: {
        ensurePipeline: props.ensurePipeline,
        postNodesRef: props.postNodesRef,
        renderProfileRef: context.renderProfileRef,
      },
      surfaceOutputMode: props.outputMode ?? null,
      smaaAffordable: context.governor.rung?.smaa ?? true,
    }),
  );

  const model = isExternalConsumer ? (externalFrame?.featureFrame ?? null) : readLatestModel(context);
  const showsIdleLogo = mayShowIdleLogo(context, instrument, model, clock.status);
  const prepared =
    isPreparing || (showsIdleLogo && isFirstFrame(context, instrument))
      ? null
      : instrument.prepare({
          renderer: props.gl,
          scene: props.scene,
          camera: props.camera,
          featureModel: model,
          basis: model ? null : (context.featureSourceRef.current?.readBasis?.() ?? null),
          outputTarget: props.postNodesRef.current?.scenePass.renderTarget,
          outputMrt: props.postNodesRef.current?.scenePass.getMRT(),
        });
  if (isPreparationUnderWay(instrument) && !showsIdleLogo) {
    requestFrame();
    return null;
  }
  if (prepared?.pending) requestFrame();

  const hasPrepareAdvanced = prepared?.pending === true || prepared?.activated === true;
  const { presentationRequested } = context;
  const cameraRenderDue = isCameraRenderDue(
    context.pendingCameraSignal,
    context.lastCameraRenderAtMs,
    nowMs(),
  );
  const mustRender = hasPrepareAdvanced || cameraRenderDue || hasDrainedControls;
  const isWanted = isExternalConsumer
    ? externalFrame !== null || mustRender || isExternalFrameLost || presentationRequested
    : mustRender || shouldRenderPacedFrame(context.pacing, pacingFps, nowMs());
  const hasQueuedObservations =
    !runtimeState.presentationFailure && (runtimeState.observationHistory?.read().queued ?? 0) > 0;
  const mayAdvance = shouldAdvanceFrame({
    isExternalConsumer,
    hasExternalFrame: externalFrame !== null,
    clockAdvances: clock.shouldAdvance,
    controlsChanged: applied.controlsChanged,
    force: mustRender || isExternalFrameLost || hasQueuedObservations || presentationRequested,
  });
  if (!isWanted || !mayAdvance) return null;

  if (context.pendingCameraSignal) {
    context.pendingCameraSignal = null;
    context.lastCameraRenderAtMs = nowMs();
  }
  const deltaTime = isPacing(pacingFps) ? context.accumulatedPacedDelta : clock.deltaTime;
  context.accumulatedPacedDelta = 0;
  return {
    input,
    instrument,
    diagnostics,
    clock,
    startedAtMs,
    preparation: runtimeState.preparation,
    resourcesReady: prepared?.resourcesReady === true,
    isAskedFor: presentationRequested || hasDrainedControls || cameraRenderDue,
    externalFrame,
    isExternalConsumer,
    isExternalFrameLost,
    deltaTime,
    applied,
    pipeline,
    postNodes: props.postNodesRef.current,
    suppressPlaybackTelemetryActive,
  };
}

/** The first idle frame is shown before anything compiles. */
function isFirstFrame(
  { lastCompletedPresentation }: LoopContext,
  { runtimeState }: RaymarchInstrument,
): boolean {
  return (
    !runtimeState.preparation &&
    !runtimeState.preparedPresentationKey &&
    lastCompletedPresentation?.runtimeState !== runtimeState
  );
}

function takeQueuedControls(context: LoopContext): boolean {
  const change = context.controlsQueue.drain();
  if (change) replaceControls(context, change.controls);
  return change !== null;
}

function takeLiveControls(context: LoopContext): void {
  const { liveControlSignalRef, controlsRef } = context.props;
  const version = liveControlSignalRef?.current.version;
  if (!Number.isInteger(version) || version! <= context.lastLiveControlVersion) return;
  context.lastLiveControlVersion = version!;
  replaceControls(context, controlsRef.current ?? context.appliedControls);
}

function takeCameraSignal(context: LoopContext): void {
  const signal = context.props.localCameraRenderSignalRef?.current;
  if (!signal || !Number.isInteger(signal.version) || signal.version <= context.lastCameraSignalVersion)
    return;
  context.lastCameraSignalVersion = signal.version;
  context.pendingCameraSignal = { version: signal.version, phase: signal.phase ?? 'change' };
}

function resolvePacingFps(
  { props, governor }: LoopContext,
  { runtimeState }: RaymarchInstrument,
  isExternalConsumer: boolean,
): number | null {
  if (isExternalConsumer) return null;
  const isRestingInSoftware = governor.reason === 'software-adapter' && runtimeState.idleOverlay.visible;
  return props.framePacingFps ?? (isRestingInSoftware ? SOFTWARE_IDLE_FPS : null);
}

function feedPerformanceHud(context: LoopContext, diagnostics: RuntimeDiagnostics): void {
  const { uiInteraction: interaction, performanceHudState, appliedControls, props } = context;
  Object.assign(diagnostics.uiInteraction, {
    active: interaction.holdUntilMs > nowMs(),
    holdUntilWallTimeMs: interaction.holdUntilMs,
    lastSource: interaction.lastSource,
    lastKind: interaction.lastKind,
  });
  if (appliedControls.performanceHudEnabled || appliedControls.auditEnabled) {
    performanceHudState.wasPublishing = true;
    publishPerformanceHudSnapshot({
      runtimeDiagnostics: diagnostics,
      onPerformanceHudSnapshotChange: props.onPerformanceHudSnapshotChange,
      performanceHudState,
    });
  } else if (performanceHudState.wasPublishing) {
    context.performanceHudState = createPerformanceHudState();
    props.onPerformanceHudSnapshotChange?.(null);
  }
}

/** Draws a frame without any sound that may be shown. */
function renderFailClosed(context: LoopContext, frame: Frame): void {
  const { props, appliedControls } = context;
  const { instrument, diagnostics, clock, deltaTime, applied } = frame;
  govern(context, frame);
  timeStage(diagnostics, 'runtimeTickMs', () => {
    instrument.failClosed({ status: clock.status, time: clock.time, deltaTime, controls: appliedControls });
    recordRuntime(diagnostics, instrument);
  });
  reportFrameState(context, frame, { featureFrame: { fieldState: 'idle' }, sceneSnapshot: null });
  if (!props.suppressRender) {
    draw(context, frame, {
      outputMode: applied.output.outputMode,
      smaaEnabled: applied.output.smaaEnabled,
      temporalHistoryEnabled: false,
    });
  }
  if (frame.isExternalConsumer) {
    context.externalClock.reset();
    context.presentationRequested = false;
  }
  publishPerformanceSnapshot(diagnostics, { force: frame.isExternalFrameLost });
}

/** Brings the picture up to the newest sound and draws it. */
function renderFeatureFrame(context: LoopContext, frame: Frame, effectiveFrame: RendererFeatureFrame): void {
  const { props, appliedControls, renderProfileRef, probeRecorder } = context;
  const { instrument, diagnostics, clock, deltaTime, applied, externalFrame, postNodes } = frame;
  const { runtimeState } = instrument;
  recordModalFreshness(diagnostics, effectiveFrame);
  const steps =
    govern(context, frame) ??
    updateAdaptiveRaymarch({
      controls: appliedControls,
      runtime: instrument.runtime,
      runtimeState,
      renderProfile: renderProfileRef.current,
      effectiveFrame,
      runtimeDiagnostics: diagnostics,
    });
  describeRendering(context, frame, effectiveFrame, steps);

  if (externalFrame) {
    context.externalClock.commit({
      frameIdentity: clock.frameIdentity ?? clock.frameSequence,
      time: clock.time,
    });
  }
  context.presentationRequested = false;

  const { materialOutputVisible: wasVisible, preparationPending: wasPending } = diagnostics.render;
  const hadPausedObservations =
    effectiveFrame.observation.sourcePhase === 'paused' &&
    (runtimeState.observationHistory?.read().queued ?? 0) > 0;
  const { resumedFromVisualIdle } = timeStage(diagnostics, 'runtimeTickMs', () => {
    const outcome = instrument.tick({
      renderer: props.gl,
      featureFrame: effectiveFrame,
      time: clock.time,
      deltaTime,
      postNodes,
    });
    if (props.suppressRender) produceEmptyFrame(context);
    recordRuntime(diagnostics, instrument);
    if (probeRecorder.isActive()) {
      probeRecorder.record({
        runtimeDiagnostics: diagnostics,
        featureFrame: effectiveFrame,
        runtimeState,
        nowMs: nowMs(),
      });
    }
    return outcome;
  });
  copyResponseEnvelopes(diagnostics, runtimeState);
  const { overtakenObservationCount, mergedStepCount } = runtimeState.observationMerging;
  Object.assign(diagnostics.slowGpu, { overtakenObservationCount, mergedStepCount });

  const sceneSnapshot = timeStage(diagnostics, 'applySceneControlsMs', () =>
    instrument.move({
      controls: appliedControls,
      deltaTime,
      featureFrame: effectiveFrame,
      sceneSnapshot: externalFrame?.sceneSnapshot ?? null,
    }),
  );
  publishRenderSnapshots(
    {
      ...applied,
      devtoolsEnabled: DEV_BUILD,
      controls: appliedControls,
      runtime: instrument.runtime,
      runtimeState,
      status: clock.status,
      suppressPlaybackTelemetryActive: frame.suppressPlaybackTelemetryActive,
      runtimeDiagnostics: diagnostics,
      sceneSnapshot,
      audio: context.audioSession,
    },
    { markRuntimeReady, onAuditSnapshotChange: context.notifyAudit },
  );
  reportFrameState(context, frame, { featureFrame: effectiveFrame, sceneSnapshot });

  const bypassHistory = instrument.shouldBypassTemporalHistory({
    featureFrame: effectiveFrame,
    sceneSnapshot,
    traaRequested: renderProfileRef.current?.traaEnabled === true,
  });
  if (!props.suppressRender) {
    const contentChanged = bypassHistory || resumedFromVisualIdle;
    draw(context, frame, {
      outputMode: applied.output.outputMode,
      smaaEnabled: applied.output.smaaEnabled,
      temporalHistoryEnabled: !contentChanged,
      contentChanged,
      resumedFromVisualIdle,
    });
  }
  const { materialOutputVisible, preparationPending } = diagnostics.render;
  const isPauseShown = hadPausedObservations && (runtimeState.observationHistory?.read().queued ?? 0) === 0;
  publishPerformanceSnapshot(diagnostics, {
    force: materialOutputVisible !== wasVisible || preparationPending !== wasPending || isPauseShown,
  });
}

/** Lets a GPU that can't keep up draw less; null where nothing is governed, else the number of steps. */
function govern(context: LoopContext, { instrument, diagnostics, input }: Frame): number | null {
  const { governor, props, appliedControls } = context;
  const { runtimeState } = instrument;
  const topology = runtimeState.observationTopology;
  const waiting = runtimeState.observationHistory?.read().queued ?? 0;
  const hopSize = topology ? topology.spectrum.hopSize / topology.sampleRate : 0;
  const steps = governor.update({
    diagnostics,
    isSoftwareRenderer: isSoftwareRenderer(props.gl),
    backlogSeconds: waiting * hopSize,
    stepBudget: Math.round(appliedControls.raymarchSteps ?? RAYMARCH_DEFAULTS.raymarchSteps),
    isIdle: topology === null,
  });
  const { rung, reason, targetFps } = governor;
  runtimeState.observationMerging.enabled = rung !== null;
  const sizeScale = scaleCanvas(context, input, rung?.sizeScale ?? 1);
  Object.assign(diagnostics.slowGpu, {
    reason,
    targetFps,
    smaaGivenUp: rung !== null && !rung.smaa,
    sizeScale,
    stepLimit: rung?.stepLimit ?? null,
  });
  if (steps !== null) applyRaymarchStepBudget(runtimeState, appliedControls, steps);
  return steps;
}

/** Draws at a share of the canvas's own size, which the page stretches again; answers the share. */
function scaleCanvas(context: LoopContext, { canvasPixelRatio }: FrameInput, sizeScale: number): number {
  const { gl, outputCompositorFrameTransfer } = context.props;
  // A compositor gets its frames in the size that it has asked for.
  const share = canvasPixelRatio === undefined || outputCompositorFrameTransfer ? 1 : sizeScale;
  if (share !== 1 || context.canvasShare !== 1) {
    const pixelRatio = (canvasPixelRatio ?? 1) * share;
    if (gl.getPixelRatio() !== pixelRatio) gl.setPixelRatio(pixelRatio);
  }
  context.canvasShare = share;
  return share;
}

function recordRuntime(diagnostics: RuntimeDiagnostics, { runtimeState }: RaymarchInstrument): void {
  recordFieldSourceCounters(diagnostics, runtimeState);
  mergeRenderDiagnostics(diagnostics, runtimeState.debugSnapshot, runtimeState);
}

/** Notes how the frame is about to be drawn. */
function describeRendering(
  { appliedControls, renderProfileRef, governor }: LoopContext,
  { instrument, diagnostics, postNodes }: Frame,
  { topology }: RendererFeatureFrame,
  steps: number,
): void {
  const profile = renderProfileRef.current;
  const { runtimeState, runtime } = instrument;
  const ladder = diagnostics.adaptiveRaymarch;
  const bloomEnabled = Boolean(appliedControls.bloomEnabled) && (profile?.bloomAllowed ?? true);
  const effectiveRaymarchSteps = runtimeState.effectiveRaymarchSteps ?? steps;
  const profileFps = isAdaptivePerformanceProfile(profile?.qualityPreset) ? profile?.targetFps : null;
  const targetFps = governor.targetFps ?? profileFps ?? (ladder.targetFps || 60);
  Object.assign(diagnostics.render, {
    visualizationMethod: runtime.method,
    qualityPreset: profile?.qualityPreset ?? null,
    traaEnabled: profile?.traaEnabled ?? false,
    bloomAllowed: profile?.bloomAllowed ?? false,
    bloomEnabled,
    requestedRaymarchSteps:
      runtimeState.requestedRaymarchSteps ?? Math.round(appliedControls.raymarchSteps ?? 0),
    effectiveRaymarchSteps,
    raymarchStepBudget: effectiveRaymarchSteps,
    adaptiveRaymarchActive: ladder.adaptiveRaymarchActive && governor.rung === null,
    adaptiveStepDownCount: ladder.stepDownCount,
    adaptiveStepUpCount: ladder.stepUpCount,
    targetFps,
    targetFrameTimeMs: 1000 / targetFps,
    familyCount: topology.familyCount,
    shellCount: topology.shellCount,
  });
  Object.assign(diagnostics.postProcess, {
    traaNodeActive: Boolean(postNodes?.traaNode),
    bloomPassPresent: Boolean(postNodes?.bloomPass),
    bloomComposeEnabled: Boolean(postNodes?.bloomPass) && bloomEnabled,
    temporalHistoryBlend: postNodes?.temporalHistoryBlendUniform.value ?? null,
  });
  describeTopology(diagnostics, postNodes);
}

function describeTopology({ postProcess }: RuntimeDiagnostics, postNodes: PostNodes | null): void {
  postProcess.smaaGraphEnabled = readSmaaActive(postNodes);
  postProcess.temporalHistoryGraphEnabled = readTemporalHistoryState(postNodes);
}

function reportFrameState(
  { props, appliedControls, renderProfileRef }: LoopContext,
  { instrument, clock, deltaTime }: Frame,
  shown: Pick<FrameState, 'featureFrame' | 'sceneSnapshot'>,
): void {
  props.onFrameState?.({
    controls: appliedControls,
    controlsVersion: instrument.controlsVersion,
    visualizationMethod: instrument.runtime.method,
    qualityPreset: renderProfileRef.current?.qualityPreset ?? null,
    resolvedRenderProfile: renderProfileRef.current,
    status: clock.status,
    time: clock.time,
    deltaTime,
    clockMode: clock.clockMode,
    frameSequence: clock.frameSequence,
    backgroundColor: appliedControls.backgroundColor,
    ...shown,
  });
}

/** Draws the picture as it now stands, unless it would look exactly as it already does. */
function draw(
  context: LoopContext,
  frame: Frame,
  output: {
    readonly outputMode: OutputMode;
    readonly smaaEnabled: boolean;
    readonly temporalHistoryEnabled: boolean;
    readonly contentChanged?: boolean;
    readonly resumedFromVisualIdle?: boolean;
  },
): void {
  const { props, pictureSignature } = context;
  const { instrument, diagnostics, pipeline, postNodes, input, applied } = frame;
  const isUnchanged = pictureSignature.isUnchanged({
    runtimeState: instrument.runtimeState,
    camera: input.camera,
    postNodes,
    canvas: props.gl.domElement,
    changed:
      !input.freeRunning ||
      frame.isAskedFor ||
      applied.controlsChanged ||
      output.contentChanged === true ||
      !hasSamePresentation(context, frame),
  });
  if (isUnchanged) {
    diagnostics.unchangedFrameCount += 1;
    context.hasRested = true;
    return;
  }
  if (context.hasRested) forgetRest(diagnostics, frame.startedAtMs);
  context.hasRested = false;
  timeStage(diagnostics, 'pipelineRenderMs', () => {
    const { gl: renderer } = props;
    if (!pipeline) {
      presentFrame(context, frame, () =>
        instrument.renderScene({ renderer, scene: props.scene, camera: input.camera }),
      );
      return;
    }
    instrument.configureOutput({ ...output, pipeline, postNodes });
    describeTopology(diagnostics, postNodes);
    presentFrame(context, frame, () => instrument.renderPipeline({ renderer, pipeline, postNodes }));
  });
}

/** Whether what was shown last was drawn with the same resources. */
function hasSamePresentation({ lastCompletedPresentation: last }: LoopContext, frame: Frame): boolean {
  return (
    last?.runtimeState === frame.instrument.runtimeState &&
    last.preparation === frame.preparation &&
    last.resourcesReady === frame.resourcesReady
  );
}

/** The time in which nothing was drawn because nothing had changed is no frame time. */
function forgetRest(diagnostics: RuntimeDiagnostics, startedAtMs: number): void {
  const { lastCompletedFrameAtMs } = diagnostics;
  if (lastCompletedFrameAtMs === null || startedAtMs - lastCompletedFrameAtMs < REST_MS) return;
  diagnostics.lastCompletedFrameAtMs = null;
  diagnostics.lastFrameStartedAtMs = null;
}
