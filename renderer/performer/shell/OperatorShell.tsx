import { type ReactNode, useCallback, useMemo, useRef, useState } from 'react';
import { AUDIO_FEATURE_AUTHORITY_ROLES, CONTROL_SURFACES } from '#engine';
import { CameraControls } from '../../operator/camera/CameraControls';
import { usePresetCameraRecall } from '../../operator/camera/usePresetCameraRecall';
import { ControlsDock, type ControlsDockProps } from '../../operator/controls/ControlsDock';
import { createPerformanceHudChannel } from '../../operator/hud/performanceHudChannel';
import { useExternalStoreSnapshot } from '../../page/externalStoreSnapshot';
import { useChromeAutoHide } from '../../page/useChromeAutoHide';
import { useSceneChrome } from '../../page/useSceneChrome';
import { useControlsActions, useControlsSelector } from '../../state/controlsContext';
import { reportRendererFailure } from '../../support/rendererFailures';
import { type CameraPoseReader, CameraPoseReaderContext } from '../../visualizer/scene/cameraSync';
import type { CameraPoseChange } from '../../visualizer/scene/useSceneCamera';
import type { DesktopOutputController } from '../controller/desktopOutputController';
import { PerformerShowBar } from '../showBar/PerformerShowBar';
import { OperatorGpuPreview } from './OperatorGpuPreview';
import { OperatorPerformanceHud } from './OperatorPerformanceHud';
import { ProgramMonitorPreview } from './ProgramMonitorPreview';
import './operatorShell.css';

/** Diagnostics that a performer may need in any build. */
const PERFORMER_OPERATOR_CONTROL_KEYS = ['auditEnabled'];

/** The performer's view: the program fills the window, and what leads the show lies over it while somebody needs it. */
export function OperatorShell({
  controller,
  canvasId,
  brandAccessory,
  footerActions,
  onOpenFeedback,
  topRightOverlay,
  showUiInFullscreen,
  onShowUiInFullscreenChange,
}: {
  readonly controller: DesktopOutputController;
  readonly canvasId: string;
  /** Stands beside the settings button. */
  readonly brandAccessory?: ReactNode;
  readonly footerActions?: ControlsDockProps['footerActions'];
  readonly onOpenFeedback?: ControlsDockProps['onOpenFeedback'];
  readonly topRightOverlay: ReactNode;
  readonly showUiInFullscreen: boolean;
  readonly onShowUiInFullscreenChange: (value: boolean) => void;
}) {
  const rootRef = useRef<HTMLDivElement>(null);
  const { camera } = controller;
  const chrome = useSceneChrome({ rootRef, isReady: true, showUiInFullscreen });
  const isIdle = useChromeAutoHide();
  const [previewChannel] = useState(createPerformanceHudChannel);
  const { updateControl } = useControlsActions();
  const cameraLocked = useControlsSelector(({ controlsState }) => controlsState.cameraLocked === true);
  const { visible, selectedPreset, previewCameraPose, resetNonce } = useExternalStoreSnapshot(camera)!;
  const programMonitorActive = useExternalStoreSnapshot(
    controller,
    (output) =>
      output!.previewState.audioFeatureAuthorityRole !== AUDIO_FEATURE_AUTHORITY_ROLES.localProducer,
  );
  const isRendering = useExternalStoreSnapshot(controller, (output) => output!.previewState.rendering);

  const followGesture = useCallback(
    ({ phase, cameraPose }: CameraPoseChange) => {
      if (!cameraLocked) camera.onPreviewCameraPoseChange(cameraPose, { phase });
    },
    [camera, cameraLocked],
  );
  const poseReader = useMemo<CameraPoseReader>(
    () => ({
      readPose: () => camera.displayCameraPoseRef.current ?? camera.getSnapshot().previewCameraPose!,
      applyPose: camera.selectPose,
    }),
    [camera],
  );
  usePresetCameraRecall(poseReader);

  const preview = {
    canvasId,
    cameraPose: previewCameraPose,
    streamedCameraPoseRef: camera.streamedCameraPoseRef,
    cameraResetNonce: resetNonce,
    cameraLocked,
    onCameraPoseChange: followGesture,
  };
  return (
    <div
      className="operator-shell"
      data-chrome-hidden={chrome.visibility.chromeHidden}
      data-pointer-hidden={chrome.isPointerHidden || undefined}
      data-testid="operator-shell"
      data-ui-visible={chrome.isShown}
      ref={rootRef}
    >
      {programMonitorActive ? (
        <ProgramMonitorPreview {...preview} />
      ) : (
        <OperatorGpuPreview
          {...preview}
          onPerformanceHudSnapshotChange={previewChannel.publish}
          onRendererFailure={reportRendererFailure}
          registerStructureExportSampleReader={controller.registerStructureExportSampleReader}
          rendering={isRendering}
        />
      )}
      {chrome.isShown && visible && (
        <div className="operator-chrome" style={{ zIndex: 61 }}>
          <CameraControls
            activePreset={selectedPreset}
            cameraLocked={cameraLocked}
            cameraPose={previewCameraPose}
            cameraPoseRef={camera.displayCameraPoseRef}
            onChromeHoldChange={chrome.setCameraHold}
            onPresetReset={camera.resetPreset}
            onPresetSelect={camera.selectPreset}
            onToggleLock={(isLocked) => updateControl('cameraLocked', isLocked)}
            onViewSelect={camera.selectPose}
            resetButtonTestId="performer-camera-reset-button"
            rootTestId="performer-camera-rail"
            sideButtonTestId="performer-camera-side-button"
            topButtonTestId="performer-camera-top-button"
          />
        </div>
      )}
      {chrome.isShown && (
        <>
          <div className="operator-chrome" style={{ zIndex: 62 }}>
            <div className="operator-corner">
              {topRightOverlay}
              <OperatorPerformanceHud
                controller={controller}
                previewChannel={previewChannel}
                programMonitorActive={programMonitorActive}
              />
            </div>
          </div>
          <PerformerShowBar
            controller={controller}
            idle={isIdle}
            onChromeHoldChange={chrome.visibility.setChromeHold}
          />
          <div className="operator-chrome" style={{ zIndex: chrome.isDockOpen ? 'auto' : 59 }}>
            <CameraPoseReaderContext value={poseReader}>
              <ControlsDock
                brandAccessory={brandAccessory}
                footerActions={footerActions}
                onOpenChange={chrome.setDockOpen}
                onOpenFeedback={onOpenFeedback}
                onShowUiInFullscreenChange={onShowUiInFullscreenChange}
                operatorControlKeys={PERFORMER_OPERATOR_CONTROL_KEYS}
                presetSlotsVisible
                showUiInFullscreen={showUiInFullscreen}
                surface={CONTROL_SURFACES.performer}
              />
            </CameraPoseReaderContext>
          </div>
        </>
      )}
    </div>
  );
}
