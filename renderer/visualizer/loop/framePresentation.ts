import type { RendererFeatureFrame } from '#engine';
import type { RuntimeDiagnostics } from '../diagnostics/runtimeDiagnostics';
import { cutTemporalHistoryForContent } from '../post/temporalHistory';
import { readObservationArrivalMs } from '../runtime/observationAdmission';
import type { PresentationPreparation } from '../runtime/presentationPreparation';
import type { RaymarchInstrument } from '../runtime/raymarchInstrument';
import type { ClockReading } from './frameClocks';
import type { FrameReceipt, RenderedObservation } from './frameReceipt';
import { recordFrameCompletion } from './frameTiming';
import type { LoopContext } from './loopContext';

/** What the draw of a frame needs to know of the frame so far. */
export interface DrawableFrame {
  readonly instrument: RaymarchInstrument;
  readonly diagnostics: RuntimeDiagnostics;
  readonly clock: ClockReading;
  readonly startedAtMs: number;
  readonly preparation: PresentationPreparation | null;
  readonly resourcesReady: boolean;
  /** Somebody is waiting for this very frame. */
  readonly isAskedFor: boolean;
}

function describeObservation(frame: RendererFeatureFrame | null): RenderedObservation | null {
  if (!frame) return null;
  const { topology, observation } = frame;
  return {
    sourceGeneration: topology.sourceGeneration,
    workerGeneration: topology.workerGeneration,
    timelineRevision: topology.timelineRevision,
    processingRevision: topology.processingRevision,
    topologyRevision: topology.topologyRevision,
    sampleRate: topology.sampleRate,
    frameId: observation.frameId,
    endSample: observation.endSample,
    preparationDelayFrames: observation.preparationDelayFrames,
  };
}

/** The page time at which the newest sound of an observation reached the analysis. */
function readSoundTimeMs({ topology, observation }: RendererFeatureFrame): number | null {
  const arrivedAtMs = readObservationArrivalMs(observation);
  return arrivedAtMs && arrivedAtMs - (1000 * observation.preparationDelayFrames) / topology.sampleRate;
}

function buildReceipt(context: LoopContext, frame: DrawableFrame): FrameReceipt {
  const { props, renderProfileRef } = context;
  const { runtimeState } = frame.instrument;
  const position = props.camera?.position;
  return {
    ...(props.liveControlSignalRef ? { liveControlVersion: context.lastLiveControlVersion } : {}),
    preparation: { ready: frame.resourcesReady, controlsVersion: props.structuralControlVersion ?? 0 },
    frameSequence: frame.clock.frameSequence,
    qualityPreset: renderProfileRef.current?.qualityPreset ?? null,
    renderedObservation: runtimeState.volumeMesh.visible
      ? describeObservation(runtimeState.lastBakedFeatureFrame)
      : null,
    renderedCameraPosition: position ? { x: position.x, y: position.y, z: position.z } : null,
    timing: { startedAtMs: frame.startedAtMs, submittedAtMs: 0, completedAtMs: 0 },
  };
}

/** Holds the place of a frame that draws nothing, so that the GPU's earlier work still bounds the next one. */
export function produceEmptyFrame(context: LoopContext): void {
  void context.producer.produce({ render: () => {}, onError: context.logFailure });
}

/** Draws a frame and reports it when it is finished. */
export function presentFrame(context: LoopContext, frame: DrawableFrame, draw: () => void): void {
  const { props, producer } = context;
  const { instrument, diagnostics, clock, startedAtMs, preparation, resourcesReady } = frame;
  const { runtimeState } = instrument;

  const last = context.lastCompletedPresentation;
  const isAlreadyPresented =
    last !== null &&
    last.runtimeState === runtimeState &&
    last.controlsVersion === (props.structuralControlVersion ?? 0) &&
    last.preparation === preparation &&
    last.resourcesReady === resourcesReady;
  if (props.presentationEnabled === false && isAlreadyPresented && !frame.isAskedFor) {
    context.presentationSkipped = true;
    produceEmptyFrame(context);
    return;
  }
  if (context.presentationSkipped) {
    cutTemporalHistoryForContent(props.postNodesRef.current);
    context.presentationSkipped = false;
  }

  const receipt = buildReceipt(context, frame);
  const shownSince = receipt.renderedObservation && readSoundTimeMs(runtimeState.lastBakedFeatureFrame!);
  void producer.produce({
    render() {
      diagnostics.lastFrameStartedAtMs = startedAtMs;
      instrument.draw({ renderer: props.gl, draw });
      receipt.timing.submittedAtMs = performance.now();
    },
    renderCanvas: props.gl.domElement,
    transferRequired: props.outputCompositorFrameTransfer === true,
    onFrame: props.onOutputCompositorFrame,
    receipt,
    onStageRender() {
      context.lastCompletedPresentation = {
        runtimeState,
        controlsVersion: receipt.preparation.controlsVersion,
        preparation,
        resourcesReady: receipt.preparation.ready,
      };
      const completedAtMs = performance.now();
      receipt.timing.completedAtMs = completedAtMs;
      if (context.runtimeDiagnosticsRef.current === diagnostics) {
        recordFrameCompletion(diagnostics, {
          completedAtMs,
          startedAtMs: producer.measuresGpuCompletion() ? startedAtMs : null,
          time: clock.time,
          status: clock.status,
        });
        diagnostics.pictureLagMs = shownSince && completedAtMs - shownSince;
      }
      context.onFrameFinished();
      props.onStageRender?.(receipt);
    },
    onError(error) {
      context.pictureSignature.forget();
      context.logFailure(error);
    },
  });
}
