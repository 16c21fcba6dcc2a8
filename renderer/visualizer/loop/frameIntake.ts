import type { CompleteAudioFeatureModel } from '#engine';
import type { RuntimeDiagnostics } from '../diagnostics/runtimeDiagnostics';
import type { RaymarchInstrument } from '../runtime/raymarchInstrument';
import type { Frame, FrameInput } from './frame';
import type { ClockReading } from './frameClocks';
import { beginFrameDiagnostics } from './frameDiagnostics';
import { restsInSoftware } from './frameQuality';
import { forgetRest } from './frameTiming';
import { type LoopContext, replaceControls } from './loopContext';
import { createPerformanceHudState, publishPerformanceHudSnapshot } from './performanceFeeds';
import { canShowIdleLogo, shouldAdvanceFrame } from './renderDecision';
import { timeStage } from './stageTiming';

/**
 * A software adapter spends all of the processor on what it draws, so a resting logo is drawn less often; but never
 * on a canvas that calls only when somebody asks, who would not ask again.
 */
const SOFTWARE_IDLE_FPS = 15;

/** A picture that nobody sees only has to be that of the sound when its window comes back. */
const UNSEEN_FPS = 2;

/** Takes in what has changed since the last frame; null when nothing needs drawing. */
export function beginFrame(
  context: LoopContext,
  input: FrameInput,
  instrument: RaymarchInstrument,
  diagnostics: RuntimeDiagnostics,
  isPreparing: boolean,
): Frame | null {
  const { props, requestFrame, pacing, cameraGesture, presentations } = context;
  const { runtimeState } = instrument;
  const startedAtMs = performance.now();
  const hasDrainedControls = !isPreparing && takeQueuedControls(context);
  const pipeline = props.ensurePipeline();
  if (!isPreparing) takeLiveControls(context);
  cameraGesture.follow(props.localCameraRenderSignalRef?.current);

  const isExternalConsumer = props.audioFeatureAuthorityRole === 'external-consumer';
  const candidate = isExternalConsumer ? props.externalFrameRef?.current : null;
  const externalFrame = candidate?.featureFrame ? candidate : null;
  const isExternalFrameLost = isExternalConsumer && !externalFrame && context.externalClock.hasAppliedFrame;
  const clock = isExternalConsumer
    ? context.externalClock.read({ externalFrameState: externalFrame })
    : context.sessionClock.read({ elapsedSeconds: input.elapsedSeconds });

  pacing.advance(clock.deltaTime, isExternalConsumer ? null : resolvePacingFps(context, input, instrument));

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
      bloomAffordable: !restsInSoftware(context, instrument),
    }),
  );

  const model = isExternalConsumer ? (externalFrame?.featureFrame ?? null) : readLatestModel(context);
  const showsIdleLogo = mayShowIdleLogo(context, instrument, model, clock.status);
  const basis = model ? null : (context.featureSourceRef.current?.readBasis?.() ?? null);
  const isBeforeFirstPicture = showsIdleLogo && isFirstFrame(context, instrument);
  if (isBeforeFirstPicture && basis) instrument.prepareTables(basis);
  const prepared =
    isPreparing || isBeforeFirstPicture
      ? null
      : instrument.prepare({
          renderer: props.gl,
          scene: props.scene,
          camera: props.camera,
          featureModel: model,
          basis,
          outputTarget: props.postNodesRef.current?.scenePass.renderTarget,
          outputMrt: props.postNodesRef.current?.scenePass.getMRT(),
        });
  // Until the volume can be shown, what is on the screen stays there: a frame now would show the logo amid the sound.
  if ((isPreparationUnderWay(instrument) || prepared?.pending) && !showsIdleLogo) {
    requestFrame();
    return null;
  }
  if (prepared?.pending) requestFrame();

  const hasPrepareAdvanced = prepared?.pending === true || prepared?.activated === true;
  const { isRequested } = presentations;
  const cameraRenderDue = cameraGesture.isDue(performance.now());
  const mustRender = hasPrepareAdvanced || cameraRenderDue || hasDrainedControls;
  const isWanted = isExternalConsumer
    ? externalFrame !== null || mustRender || isExternalFrameLost || isRequested
    : mustRender || pacing.isDue(performance.now());
  const hasQueuedObservations =
    !runtimeState.presentationFailure && (runtimeState.observationHistory?.read().queued ?? 0) > 0;
  const mayAdvance = shouldAdvanceFrame({
    isExternalConsumer,
    hasExternalFrame: externalFrame !== null,
    clockAdvances: clock.shouldAdvance,
    controlsChanged: applied.controlsChanged,
    force: mustRender || isExternalFrameLost || hasQueuedObservations || isRequested,
  });
  if (!isWanted || !mayAdvance) {
    if (isExternalConsumer) forgetRest(diagnostics, startedAtMs);
    return null;
  }

  cameraGesture.drawn(performance.now());
  return {
    input,
    instrument,
    diagnostics,
    clock,
    startedAtMs,
    presentation: {
      runtimeState,
      preparation: runtimeState.preparation,
      resourcesReady: prepared?.resourcesReady === true,
      controlsVersion: props.structuralControlVersion ?? 0,
      liveControlVersion: context.lastLiveControlVersion,
    },
    // Whoever counts frames waits for one that says that the controls have arrived.
    isAskedFor: isRequested || cameraRenderDue || (hasDrainedControls && Boolean(props.onStageRender)),
    externalFrame,
    isExternalConsumer,
    isExternalFrameLost,
    deltaTime: pacing.takeDeltaTime(clock.deltaTime),
    applied,
    pipeline,
    postNodes: props.postNodesRef.current,
    suppressPlaybackTelemetryActive,
  };
}

/** The first idle frame is shown before anything compiles; the processor builds tables meanwhile. */
const isFirstFrame = ({ presentations }: LoopContext, { runtimeState }: RaymarchInstrument): boolean =>
  !runtimeState.preparation && !runtimeState.preparedPresentationKey && !presentations.hasShown(runtimeState);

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

function resolvePacingFps(
  context: LoopContext,
  { freeRunning, isUnseen }: FrameInput,
  instrument: RaymarchInstrument,
): number | null {
  if (isUnseen) return UNSEEN_FPS;
  const idleFps = freeRunning && restsInSoftware(context, instrument) ? SOFTWARE_IDLE_FPS : null;
  return context.props.framePacingFps ?? idleFps;
}

function feedPerformanceHud(context: LoopContext, diagnostics: RuntimeDiagnostics): void {
  const { uiInteraction: interaction, performanceHudState, appliedControls, props } = context;
  Object.assign(diagnostics.uiInteraction, {
    active: interaction.holdUntilMs > performance.now(),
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

export const isPreparationUnderWay = ({ runtimeState }: RaymarchInstrument) =>
  runtimeState.preparation !== null && !runtimeState.preparation.settled;

export const readLatestModel = ({ featureSourceRef }: LoopContext) =>
  featureSourceRef.current?.readLatestFeatureModel() ?? null;

export function mayShowIdleLogo(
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
