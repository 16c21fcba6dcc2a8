import { isAdaptivePerformanceProfile, PERFORMANCE_PROFILES, type RendererFeatureFrame } from '#engine';
import type { OutputMode } from '#shared';
import { markRuntimeReady } from '../../page/testReadiness';
import { publishRenderSnapshots } from '../diagnostics/auditSnapshot';
import { mergeRenderDiagnostics } from '../diagnostics/mergeRenderDiagnostics';
import type { RuntimeDiagnostics } from '../diagnostics/runtimeDiagnostics';
import { readSmaaActive, readTemporalHistoryState } from '../post/outputTopology';
import type { PostNodes } from '../post/postNodes';
import type { RaymarchInstrument } from '../runtime/raymarchInstrument';
import { updateAdaptiveRaymarch } from './adaptiveRaymarch';
import type { Frame } from './frame';
import { copyResponseEnvelopes, recordFieldSourceCounters, recordModalFreshness } from './frameDiagnostics';
import { presentFrame, produceEmptyFrame, repeatFrame } from './framePresentation';
import { applyDetail, govern, hasNewTiming } from './frameQuality';
import { forgetRest } from './frameTiming';
import type { LoopContext } from './loopContext';
import { publishPerformanceSnapshot } from './performanceFeeds';
import type { FrameState } from './renderLoopProps';
import { timeStage } from './stageTiming';

/** Draws a frame without any sound that may be shown. */
export function renderFailClosed(context: LoopContext, frame: Frame): void {
  const { props, appliedControls } = context;
  const { instrument, diagnostics, clock, deltaTime, applied } = frame;
  hasNewTiming(context, diagnostics);
  govern(context, frame, { isSoundRunning: false, counts: false });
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
    context.presentations.serveRequest();
  }
  publishPerformanceSnapshot(diagnostics, { force: frame.isExternalFrameLost });
}

/** Brings the picture up to the newest sound and draws it. */
export function renderFeatureFrame(
  context: LoopContext,
  frame: Frame,
  effectiveFrame: RendererFeatureFrame,
): void {
  const { props, appliedControls, renderProfileRef, probeRecorder } = context;
  const { instrument, diagnostics, clock, deltaTime, applied, externalFrame, postNodes } = frame;
  const { runtimeState } = instrument;
  recordModalFreshness(diagnostics, effectiveFrame);
  const counts = hasNewTiming(context, diagnostics);
  const steps =
    govern(context, frame, { isSoundRunning: effectiveFrame.audioMotionAuthority, counts }) ??
    updateAdaptiveRaymarch({
      controls: appliedControls,
      runtime: instrument.runtime,
      runtimeState,
      renderProfile: renderProfileRef.current,
      effectiveFrame,
      runtimeDiagnostics: diagnostics,
      counts,
    });
  describeRendering(context, frame, effectiveFrame, steps);

  if (externalFrame) {
    context.externalClock.commit({
      frameIdentity: clock.frameIdentity ?? clock.frameSequence,
      time: clock.time,
    });
  }
  context.presentations.serveRequest();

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
        nowMs: performance.now(),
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
    const output = {
      outputMode: applied.output.outputMode,
      smaaEnabled: applied.output.smaaEnabled,
      temporalHistoryEnabled: !contentChanged,
      contentChanged,
      resumedFromVisualIdle,
    };
    draw(context, frame, output, !effectiveFrame.audioMotionAuthority);
  }
  const { materialOutputVisible, preparationPending } = diagnostics.render;
  const isPauseShown = hadPausedObservations && (runtimeState.observationHistory?.read().queued ?? 0) === 0;
  publishPerformanceSnapshot(diagnostics, {
    force: materialOutputVisible !== wasVisible || preparationPending !== wasPending || isPauseShown,
  });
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
  const hasChosen = profile?.qualityPreset === PERFORMANCE_PROFILES.custom;
  const targetFps =
    (hasChosen ? profileFps : null) ?? governor.targetFps ?? profileFps ?? (ladder.targetFps || 60);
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
  isSoundAtRest = false,
): void {
  const { props, governor, pictureSignature, presentations, repetition } = context;
  const { instrument, diagnostics, pipeline, postNodes, input, applied } = frame;
  const { effectiveRaymarchSteps: steps = 0, requestedRaymarchSteps: budget = 0 } = instrument.runtimeState;
  const hasMoved = !pictureSignature.isUnchanged({
    runtimeState: instrument.runtimeState,
    camera: input.camera,
    postNodes,
    changed:
      // Whoever asks for a frame gets one: the last again, if it is still there, or a new one.
      !(input.freeRunning || repetition.isPossible) ||
      frame.isAskedFor ||
      applied.pictureChanged ||
      output.contentChanged === true ||
      !presentations.isShown(frame.presentation),
  });
  const detail = context.pictureDetail.choose({
    nowMs: frame.startedAtMs,
    hasMoved,
    seesLight: postNodes?.seesLight() ?? false,
    // Temporal anti-aliasing refines a still picture itself, and would have to give that up.
    isReduced: governor.isReduced || (steps < budget && !postNodes?.traaNode),
    mayRest: input.freeRunning && isSoundAtRest && !diagnostics.uiInteraction.active && governor.affordsWhole,
  });
  if (detail === null) {
    diagnostics.unchangedFrameCount += 1;
    presentations.rest();
    if (!input.freeRunning) repeatFrame(context, frame);
    return;
  }
  if (detail === 'fluent') {
    if (presentations.hasRested || !input.freeRunning || input.isUnseen)
      forgetRest(diagnostics, frame.startedAtMs);
    presentations.endRest();
  }
  const { smaaAffordable } = applyDetail(context, frame, detail);
  timeStage(diagnostics, 'pipelineRenderMs', () => {
    const { gl: renderer } = props;
    if (!pipeline) {
      presentFrame(context, frame, detail, () =>
        instrument.renderScene({ renderer, scene: props.scene, camera: input.camera }),
      );
      return;
    }
    instrument.configureOutput({
      ...output,
      smaaEnabled: output.smaaEnabled && smaaAffordable,
      temporalHistoryEnabled: output.temporalHistoryEnabled && detail === 'fluent',
      pipeline,
      postNodes,
    });
    describeTopology(diagnostics, postNodes);
    presentFrame(context, frame, detail, () => instrument.renderPipeline({ renderer, pipeline, postNodes }));
  });
}
