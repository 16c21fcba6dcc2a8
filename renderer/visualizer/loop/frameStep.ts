import { resolveGpuCompletionSource } from '../diagnostics/gpuCompletion';
import type { RuntimeDiagnostics } from '../diagnostics/runtimeDiagnostics';
import { sampleDisplayCadence } from './displayCadence';
import type { FeatureSourceStatus } from './featureView';
import type { FrameInput } from './frame';
import { beginFrame, isPreparationUnderWay, mayShowIdleLogo, readLatestModel } from './frameIntake';
import { renderFailClosed, renderFeatureFrame } from './frameRendering';
import { syncLiveInputRuntimeStatus } from './liveInputStatusSync';
import type { LoopContext } from './loopContext';
import { isSceneGraphAttached } from './renderDecision';
import { timeStage } from './stageTiming';

/** One turn of the loop: finds out whether anything needs drawing, and if so draws it. */
export function runFrame(context: LoopContext, input: FrameInput): void {
  const { producer, requestFrame } = context;
  const diagnostics = context.runtimeDiagnosticsRef.current;
  sampleDisplayCadence(diagnostics, {
    tickAtMs: performance.now(),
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
