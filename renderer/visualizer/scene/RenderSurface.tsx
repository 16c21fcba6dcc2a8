/*
 * Mounts the operator's canvas and joins it to the controls, the live input and the renderer's
 * lifecycle. Each generation and backend gets a canvas of its own through a key. Failures come
 * back by two ways: errors thrown while rendering reach the error boundary, and failures of a
 * running renderer reach `onRuntimeFailure`. Both are reported outward, and the lifecycle is told
 * when the renderer is lost or could not start.
 */
import { memo } from 'react';
import { AUDIO_FEATURE_AUTHORITY_ROLES, type CameraPose } from '#engine';
import { useLiveInputRuntime } from '../../audio/runtime/audioRuntimeContexts';
import { useControlsContext } from '../../state/controlsContext';
import type { GpuErrorRecord } from '../gpu/rendererInfo';
import type { OutputCompositorFrame } from '../loop/frameReceipt';
import type { PerformanceHudSnapshot } from '../loop/performanceHudSnapshot';
import type { FrameState, Holder } from '../loop/renderLoopProps';
import { callSafely } from '../recovery/callSafely';
import { RenderErrorBoundary } from '../recovery/RenderErrorBoundary';
import type { RendererLifecycle } from '../recovery/useRendererLifecycle';
import { CAMERA_CONTROL_MODES } from './cameraControlModes';
import { RenderCanvas } from './RenderCanvas';
import { useSceneRootControls } from './sceneControls';
import type { CameraPoseChange } from './useSceneCamera';

/** What is told of a renderer's failure beside the error itself. */
type RendererFailureContext =
  | { readonly surface: 'operator'; readonly type: string }
  | (GpuErrorRecord & {
      /**
       * Stands beside the fields of the GPU record; the first variant, for render errors, has no
       * generation or recovery action.
       */
      readonly surface: 'operator';
      readonly rendererGeneration: number;
      readonly recoveryAction: 'recreate';
    });

export type RendererFailureReporter = (error: unknown, context: RendererFailureContext) => void;

/** The picture itself: one canvas for each renderer's life, and what follows when that ends badly. */
export const RenderSurface = memo(function RenderSurface({
  lifecycle,
  markRendererInitUnsupported,
  cameraPose,
  cameraResetNonce,
  onRendererFailure,
  ...sceneProps
}: {
  lifecycle: RendererLifecycle;
  markRendererInitUnsupported: (error: unknown) => void;
  cameraPose: CameraPose;
  cameraResetNonce: number;
  streamedCameraPoseRef: Holder<CameraPose | null>;
  onCameraPoseChange: (change: CameraPoseChange) => void;
  onFrameState: (state: FrameState) => void;
  onPerformanceHudSnapshotChange: (snapshot: PerformanceHudSnapshot | null) => void;
  outputCompositorFrameTransfer: boolean;
  onOutputCompositorFrame: ((frame: OutputCompositorFrame) => void) | null;
  onRendererFailure: RendererFailureReporter | null;
}) {
  const { controlsRef } = useControlsContext();
  const controls = useSceneRootControls();
  // Needs the live input provider above it in the tree, since the result is taken apart without a
  // check for null.
  const { setIsEngineReady, resetAudioSession, ...liveInput } = useLiveInputRuntime()!;
  const { generation, activeBackend, markRendererReady, markRendererFailed, markRendererLost } = lifecycle;
  // Used twice: as React key it replaces the canvas when the backend or the generation changes,
  // and as reset key it tells the boundary that a new attempt has begun.
  const canvasKey = `${activeBackend}-${generation}`;

  const handleRenderError = (error: unknown) => {
    // Anything can be thrown in JavaScript: a thrown string is reported with the type "string".
    const type = error instanceof Error ? error.name : typeof error;
    callSafely(onRendererFailure, error, { surface: 'operator', type });
    // Other render errors end here: they are reported, but say nothing about whether a renderer
    // can be made, so lifecycle and audio stay as they are.
    if (type !== 'WebGPURendererInitError') return;
    if (lifecycle.lastRendererLossAtMs !== null || lifecycle.rendererRecovery) {
      // It has worked before: the GPU needs more time, or the user's word, and the music goes on.
      markRendererLost(generation);
      return;
    }
    // Reached only when no loss is on record and no recovery is under way, so this is a failed
    // first start: the audio session is reset and the engine is no longer ready, unlike after a
    // loss.
    resetAudioSession();
    setIsEngineReady(false);
    markRendererFailed(generation, activeBackend);
    markRendererInitUnsupported(error);
  };

  return (
    <RenderErrorBoundary onError={handleRenderError} resetKey={canvasKey}>
      <RenderCanvas
        {...sceneProps}
        audioFeatureAuthorityRole={AUDIO_FEATURE_AUTHORITY_ROLES.localProducer}
        cameraControlMode={CAMERA_CONTROL_MODES.previewLocal}
        cameraLocked={controls.cameraLocked}
        cameraPose={cameraPose}
        cameraResetNonce={cameraResetNonce}
        controlsRef={controlsRef}
        customTargetFps={controls.customTargetFps}
        key={canvasKey}
        liveInputErrorCode={liveInput.liveInputErrorCode}
        liveInputUiState={liveInput.liveInputUiState}
        onReady={(backend) => markRendererReady(generation, backend)}
        onRuntimeFailure={(error, loss) => {
          // The generation is the one this canvas was rendered with, so a late failure names its
          // own renderer and not its successor.
          markRendererLost(generation);
          // The record is spread first, so the fields named after it win over any of the same
          // name.
          callSafely(onRendererFailure, error, {
            ...loss,
            surface: 'operator',
            rendererGeneration: generation,
            recoveryAction: 'recreate',
          });
        }}
        performanceProfile={controls.renderQualityPreset}
        runtimeGeneration={generation}
        setIsEngineReady={setIsEngineReady}
        setLiveInputRuntimeStatus={liveInput.setLiveInputRuntimeStatus}
        traaEnabled={controls.traaEnabled === true}
        usesWebGl={lifecycle.activeRendererFallback}
        visualizationMethod={controls.visualizationMethod}
      />
    </RenderErrorBoundary>
  );
});
