/*
 * Fills the window with the picture of the sound and lays the interface over it. Renderer
 * lifecycle, browser support, camera and chrome each have a hook, and their results decide here
 * which layers are in the tree. RenderSurface calls back with frame states, from which
 * handleFrameState takes the render authority, the live camera pose and the applied developer's
 * switches. The authority flows back into the camera, the switches into the dock's labels. The
 * order of the hooks matters: support needs the lifecycle's result, the camera needs the
 * authority, and the frame handler needs both lifecycle and camera.
 */
import { type ReactNode, useCallback, useEffect, useRef, useState } from 'react';
import {
  type CameraIntentStore,
  type CameraPose,
  CONTROL_SURFACES,
  DEFAULT_ACTIVE_CAMERA_POSE,
  hasFeatureFrameRenderAuthority,
  isSoundUnderWay,
} from '#engine';
import { useLiveInputRuntime } from '../../audio/runtime/audioRuntimeContexts';
import { type StructureExportSampleReader, useAudioFeatureRuntime } from '../../audio/useAudioFeatureRuntime';
import { CameraControls } from '../../operator/camera/CameraControls';
import { ControlsDock, type ControlsDockProps } from '../../operator/controls/ControlsDock';
import type { DiagnosticsCell } from '../../operator/hud/diagnosticsModel';
import { HudColumn } from '../../operator/hud/HudColumn';
import { createPerformanceHudChannel } from '../../operator/hud/performanceHudChannel';
import { ChromeVisibilityContext } from '../../page/chromeVisibility';
import { useDistinctState } from '../../page/useDistinctState';
import { useSceneChrome } from '../../page/useSceneChrome';
import { useControlsActions, useControlsContext } from '../../state/controlsContext';
import type { OutputCompositorFrame } from '../../visualizer/loop/frameReceipt';
import type { FrameState } from '../../visualizer/loop/renderLoopProps';
import { RendererRecoveryPanel } from '../../visualizer/recovery/RendererRecoveryPanel';
import { useRendererLifecycle } from '../../visualizer/recovery/useRendererLifecycle';
import { CameraPoseReaderContext } from '../../visualizer/scene/cameraSync';
import { loadLogoGeometry } from '../../visualizer/scene/logoGeometry';
import { type RendererFailureReporter, RenderSurface } from '../../visualizer/scene/RenderSurface';
import { resolveSceneBackground } from '../../visualizer/scene/sceneBackground';
import { useSceneRootControls } from '../../visualizer/scene/sceneControls';
import { UnsupportedBrowserWarning } from '../gpuSupport/UnsupportedBrowserWarning';
import { MISSING_GRAPHICS_MESSAGE } from '../gpuSupport/unsupportedScreenCopy';
import { useBrowserSupportStatus } from '../gpuSupport/useBrowserSupportStatus';
import {
  type AppliedDiagnosticControls,
  areAppliedDiagnosticControlsEqual,
  buildDiagnosticControlStatuses,
  readAppliedDiagnosticControls,
} from './diagnosticToggleStatus';
import { useListenerCamera } from './useListenerCamera';
import './visualizerSceneRoot.css';

export interface VisualizerSceneRootProps {
  /** Shown with the rest of the interface: what chooses the sound. */
  readonly controlsOverlay?: ReactNode;
  readonly controlsDockVisible?: boolean;
  /**
   * This and the next two are typed by lookup in the dock's own props, so a change of type there
   * reaches the callers of this component too.
   */
  readonly controlsBrandAccessory?: ControlsDockProps['brandAccessory'];
  readonly controlsFooterActions?: ControlsDockProps['footerActions'];
  readonly controlsOnOpenFeedback?: ControlsDockProps['onOpenFeedback'];
  readonly cameraIntentStore?: CameraIntentStore | null;
  /** Where the automatic camera stands while sound plays. */
  readonly activeCameraPose?: CameraPose;
  readonly cameraDistanceScale?: number;
  /**
   * One of four conditions for the camera buttons: support must also be ready, the chrome must
   * allow them and the camera's menu must be visible.
   */
  readonly cameraControlsVisible?: boolean;
  readonly cameraControlsTopInset?: string;
  /** Offers the camera's views in silence too. */
  readonly showCameraControlsWhileIdle?: boolean;
  /**
   * False doesn't rule WebGL out: the support check can still ask for it through its callback.
   */
  readonly preferWebGLRenderer?: boolean;
  /**
   * Held by the caller: the value goes to the chrome hook and to the dock, and the dock reports a
   * wish to change it through the next prop.
   */
  readonly showUiInFullscreen?: boolean;
  readonly onShowUiInFullscreenChange?: ((value: boolean) => void) | null;
  /** Where no picture can be drawn, keeps the interface and says so in the picture's place, not on a whole screen. */
  readonly allowUnsupportedShellUi?: boolean;
  /** Stands in the window's top right corner. */
  readonly topRightOverlay?: ReactNode;
  readonly diagnosticsHudExtraItems?: readonly DiagnosticsCell[] | null;
  readonly outputCompositorFrameTransfer?: boolean;
  readonly onOutputCompositorFrame?: ((frame: OutputCompositorFrame) => void) | null;
  /**
   * Gets each state that the surface hands over, after the root has taken its own share, and also
   * those of an older renderer generation.
   */
  readonly onFrameState?: ((state: FrameState) => void) | null;
  readonly onRendererFailure?: RendererFailureReporter | null;
  readonly registerStructureExportSampleReader?:
    | ((reader: StructureExportSampleReader | null) => void)
    | null;
}

/** The listener's view: the picture of the sound, full window, and over it the interface while somebody needs it. */
export function VisualizerSceneRoot({
  controlsOverlay = null,
  controlsDockVisible = true,
  controlsBrandAccessory,
  controlsFooterActions,
  controlsOnOpenFeedback,
  cameraIntentStore = null,
  activeCameraPose = DEFAULT_ACTIVE_CAMERA_POSE,
  cameraDistanceScale = 1,
  cameraControlsVisible = true,
  cameraControlsTopInset,
  showCameraControlsWhileIdle = false,
  preferWebGLRenderer = false,
  showUiInFullscreen = false,
  onShowUiInFullscreenChange = null,
  allowUnsupportedShellUi = false,
  topRightOverlay = null,
  diagnosticsHudExtraItems = null,
  outputCompositorFrameTransfer = false,
  onOutputCompositorFrame = null,
  onFrameState = null,
  onRendererFailure = null,
  registerStructureExportSampleReader = null,
}: VisualizerSceneRootProps) {
  const rootRef = useRef<HTMLDivElement>(null);
  // The ref lets the audio runtime read controls without a render here; the controls this
  // component draws from come from useSceneRootControls below.
  const { controlsRef } = useControlsContext();
  const { updateControl } = useControlsActions();
  const controls = useSceneRootControls();
  // Needs a live input runtime in the context above it, because destructuring null or undefined
  // throws.
  const { liveInputUiState, setIsEngineReady } = useLiveInputRuntime()!;
  // The initializer makes one channel for the life of the component. The surface publishes its
  // snapshots into it and HudColumn receives it, so the figures pass by without any state of this
  // component.
  const [hudChannel] = useState(createPerformanceHudChannel);

  // Starts on mount, without waiting for the support check or the canvas.
  useEffect(() => {
    // The scene asks again, and says so when the logo can't be had.
    loadLogoGeometry().catch(() => {});
  }, []);
  useAudioFeatureRuntime({ controlsRef, registerStructureExportSampleReader });

  // Goes from false to true and never back while the component is mounted. The render that follows
  // asks both the lifecycle and the support check for WebGL.
  const [lacksWebGpu, setLacksWebGpu] = useState(false);
  const requiresWebGl = preferWebGLRenderer || lacksWebGpu;
  const lifecycle = useRendererLifecycle({
    initialRendererFallback: Boolean(controls.forceWebGLFallbackTest),
    preferWebGLRenderer: requiresWebGl,
    setIsEngineReady,
  });
  // Must come after the lifecycle, whose fallback switch also decides whether the check is for
  // WebGL.
  const support = useBrowserSupportStatus(requiresWebGl || lifecycle.forceWebGLFallbackTest, () =>
    setLacksWebGpu(true),
  );

  const [hasRenderAuthority, setHasRenderAuthority] = useDistinctState(false);
  // Each reading is a new object, so comparing by identity would see a change in every frame; the
  // comparison by content is handed over for that reason.
  const [appliedState, setAppliedState] = useDistinctState<AppliedDiagnosticControls | null>(
    null,
    areAppliedDiagnosticControlsEqual,
  );
  // The two flags differ in states that are neither 'idle' nor 'active': without render authority,
  // the camera then already counts as active, but its menu is offered only if
  // showCameraControlsWhileIdle is set. With render authority both are true, even while the input
  // is 'idle'.
  const camera = useListenerCamera({
    intentStore: cameraIntentStore,
    isActive: liveInputUiState !== 'idle' || hasRenderAuthority,
    isMenuAvailable: showCameraControlsWhileIdle || liveInputUiState === 'active' || hasRenderAuthority,
    activePose: activeCameraPose,
    distanceScale: cameraDistanceScale,
  });
  // Taken out of their objects so that the callback below depends on just these two. The camera
  // hook returns a new object in each render, and depending on that would give the surface a new
  // handler every time.
  const { generation } = lifecycle;
  const { followLivePose } = camera;
  const handleFrameState = useCallback(
    (state: FrameState) => {
      // True is stored at once. False is stored only when the source session's phase says that no
      // sound is under way; otherwise the earlier value stays, and with it the camera's active
      // state and menu.
      const hasAuthority = hasFeatureFrameRenderAuthority(state.featureFrame);
      // Between two tracks there is nothing to draw for a moment, but the camera stays where people have put it.
      if (hasAuthority || !isSoundUnderWay(state.status?.sourceSession?.phase))
        setHasRenderAuthority(hasAuthority);
      // A frame without a pose leaves the last known one standing.
      if (state.cameraPose) followLivePose(state.cameraPose);
      const applied = readAppliedDiagnosticControls(state);
      // Frames of a replaced renderer may not speak for the present one: with generation 3
      // running, a reading from generation 2 is dropped. A null reading is dropped as well, so the
      // last good one stays.
      if (applied?.generation === generation) setAppliedState(applied);
      onFrameState?.(state);
    },
    [generation, setHasRenderAuthority, setAppliedState, followLivePose, onFrameState],
  );

  // Without a usable renderer the chrome counts as ready only if the caller wants the interface
  // kept; otherwise UnsupportedBrowserWarning takes over below.
  const chrome = useSceneChrome({
    rootRef,
    isReady: support.isSupportReady || (allowUnsupportedShellUi && support.isUnsupported),
    showUiInFullscreen,
  });

  // False becomes undefined in the data attributes because React would write "false" as their
  // value, and a selector that asks only for presence would still match. Camera buttons follow
  // chrome.isAllowed, while dock, HUD and overlay follow chrome.isShown. The layers stack by
  // number: closed dock 59, camera buttons 61, HUD 9998. The two notices for an unsupported
  // browser exclude each other through allowUnsupportedShellUi. The context around the dock gives
  // its contents access to the live camera pose.
  return (
    <div
      className="scene-root"
      data-chrome-hidden={chrome.visibility.chromeHidden || undefined}
      data-pointer-hidden={chrome.isPointerHidden || undefined}
      ref={rootRef}
      style={{ background: resolveSceneBackground(controls) }}
    >
      {lifecycle.showCanvas && support.isSupportReady && (
        <RenderSurface
          cameraPose={camera.desiredPose}
          cameraResetNonce={camera.resetNonce}
          lifecycle={lifecycle}
          markRendererInitUnsupported={support.markRendererInitUnsupported}
          onCameraPoseChange={camera.followGesture}
          onFrameState={handleFrameState}
          onOutputCompositorFrame={onOutputCompositorFrame}
          onPerformanceHudSnapshotChange={hudChannel.publish}
          onRendererFailure={onRendererFailure}
          outputCompositorFrameTransfer={outputCompositorFrameTransfer}
          streamedCameraPoseRef={camera.streamedPoseRef}
        />
      )}
      {support.isUnsupported && allowUnsupportedShellUi && (
        <p className="scene-missing" role="status">
          {MISSING_GRAPHICS_MESSAGE}
        </p>
      )}
      <RendererRecoveryPanel
        onRetry={lifecycle.retryRenderer}
        recovery={lifecycle.rendererRecovery}
        retryCount={lifecycle.rendererRetryCount}
      />
      {cameraControlsVisible && support.isSupportReady && chrome.isAllowed && camera.isMenuVisible && (
        <div className="chrome-layer" style={{ zIndex: 61 }}>
          <CameraControls
            activePreset={camera.highlightedPreset}
            cameraLocked={controls.cameraLocked}
            cameraPose={camera.desiredPose}
            cameraPoseRef={camera.livePoseRef}
            onChromeHoldChange={chrome.setCameraHold}
            onPresetReset={camera.reset}
            onPresetSelect={camera.selectPreset}
            onToggleLock={(isLocked) => updateControl('cameraLocked', isLocked)}
            onViewSelect={camera.selectPose}
            topInset={cameraControlsTopInset}
          />
        </div>
      )}
      {chrome.isShown && controlsDockVisible && (
        // An open sidebar stands above the other layers, its closed button does not.
        <div className="chrome-layer" style={{ zIndex: chrome.isDockOpen ? 'auto' : 59 }}>
          <CameraPoseReaderContext value={camera.poseReader}>
            <ControlsDock
              brandAccessory={controlsBrandAccessory}
              controlStatuses={buildDiagnosticControlStatuses({
                controlsState: controls,
                appliedState,
                runtimeSession: lifecycle,
              })}
              footerActions={controlsFooterActions}
              onOpenChange={chrome.setDockOpen}
              onOpenFeedback={controlsOnOpenFeedback}
              onShowUiInFullscreenChange={onShowUiInFullscreenChange}
              showUiInFullscreen={showUiInFullscreen}
              surface={CONTROL_SURFACES.listener}
            />
          </CameraPoseReaderContext>
        </div>
      )}
      {chrome.isShown && (
        <div className="chrome-layer" style={{ zIndex: 9998 }}>
          <HudColumn
            diagnosticsHudExtraItems={diagnosticsHudExtraItems}
            isDockOpen={chrome.isDockOpen}
            performanceHudChannel={hudChannel}
            performanceHudEnabled={controls.performanceHudEnabled}
            topRightOverlay={topRightOverlay}
          />
        </div>
      )}
      {chrome.isShown && (
        <ChromeVisibilityContext value={chrome.visibility}>{controlsOverlay}</ChromeVisibilityContext>
      )}
      {support.isUnsupported && !allowUnsupportedShellUi && (
        <UnsupportedBrowserWarning probe={support.supportProbe} reason={support.unsupportedReason} />
      )}
    </div>
  );
}
