/*
 * Chooses between the performer's shell and the listener's scene by the current mode, and keeps
 * what both need above that choice. The output controller, the camera intents, the fullscreen
 * preference and the footer actions therefore survive a switch. A wish for Perform runs through
 * `selectMode`: with accepted terms the mode changes at once, otherwise `acceptanceRequestKey`
 * rises for the terms dialog, whose acceptance calls `enterPerformer`. The dialogs stand beside
 * the view and so exist in both modes.
 */
import { useMemo, useState } from 'react';
import { createCameraIntentStore } from '#engine';
import { resolvePlatformPerformUnavailableReason } from '#shared';
import { ChangelogPanel } from '../changelog/ChangelogPanel';
import { LegalTermsDialog } from '../legal/LegalTermsDialog';
import { LicensesDialog } from '../legal/LicensesDialog';
import { SourcePicker } from '../operator/sources/SourcePicker';
import { useExternalStoreSnapshot } from '../page/externalStoreSnapshot';
import { useShowUiInFullscreenPreference } from '../page/useShowUiInFullscreenPreference';
import { useDesktopOutputController } from '../performer/controller/useDesktopOutputController';
import { AuthoritativePerformerAudioProvider } from '../performer/liveInput/AuthoritativePerformerAudioProvider';
import { OperatorShell } from '../performer/shell/OperatorShell';
import { reportRendererFailure } from '../support/rendererFailures';
import { SupportReportDialog } from '../support/SupportReportDialog';
import { openSupportReport } from '../support/supportOpenEvent';
import { DesktopUpdateNotice } from '../update/DesktopUpdateNotice';
import { AppModeToggle } from './appMode/AppModeToggle';
import { useAppMode } from './appMode/appModeContext';
import { useModeSelection } from './appMode/useModeSelection';
import { DevPerfProbe } from './probe/DevPerfProbe';
import { VisualizerSceneRoot } from './scene/VisualizerSceneRoot';

/**
 * The controller is told this id and the shell receives it for its canvas, so both must go on
 * using the same one.
 */
const PREVIEW_CANVAS_ID = 'tessel-preview-canvas';
/**
 * Created once, outside the component: React can skip an element that is identical to the one of
 * the last render, so a render of the view alone does not reach the picker.
 */
const sourcePicker = <SourcePicker />;
const updateNotice = <DesktopUpdateNotice />;

/** What fills the window: the listener's picture or the performer's show, and the switch between the two. */
export function MainView() {
  const { appMode } = useAppMode();
  const { selectMode, acceptanceRequestKey, enterPerformer } = useModeSelection();
  // A counter and not a flag: each choice of Terms gives a new number, 0 to 1 to 2, so a repeated
  // request differs from the one before.
  const [termsRequestKey, setTermsRequestKey] = useState(0);
  const [areLicensesOpen, setLicensesOpen] = useState(false);
  // Held in state so that the array stays the same between renders. Its handlers can be kept that
  // long because they use nothing but state setters, which never change.
  const [footerActions] = useState(() => [
    { label: 'License', onSelect: () => setLicensesOpen(true) },
    { label: 'Terms', onSelect: () => setTermsRequestKey((key) => key + 1) },
  ]);
  const [cameraIntentStore] = useState(createCameraIntentStore);
  const { showUiInFullscreen, setShowUiInFullscreen } = useShowUiInFullscreenPreference();
  const controller = useDesktopOutputController({
    appMode,
    cameraIntentStore,
    previewCanvasId: PREVIEW_CANVAS_ID,
  });
  const diagnosticsHudExtraItems = useExternalStoreSnapshot(
    controller,
    (output) => output!.diagnosticsHudExtraItems,
  );
  // Without a desktop the platform counts as Linux. Where a reason comes back, the toggle is left
  // out altogether instead of being shown as disabled.
  const isPerformOffered = !resolvePlatformPerformUnavailableReason(
    globalThis.desktopApi?.platform ?? 'linux',
  );
  const modeToggle = useMemo(
    () => (isPerformOffered ? <AppModeToggle controller={controller} onSelect={selectMode} /> : null),
    [isPerformOffered, controller, selectMode],
  );
  return (
    <AuthoritativePerformerAudioProvider appMode={appMode} controller={controller}>
      {DEV_BUILD && <DevPerfProbe />}
      {appMode === 'performer' ? (
        <OperatorShell
          brandAccessory={updateNotice}
          canvasId={PREVIEW_CANVAS_ID}
          controller={controller}
          footerActions={footerActions}
          onOpenFeedback={openSupportReport}
          onShowUiInFullscreenChange={setShowUiInFullscreen}
          showUiInFullscreen={showUiInFullscreen}
          topRightOverlay={modeToggle}
        />
      ) : (
        <VisualizerSceneRoot
          allowUnsupportedShellUi
          cameraIntentStore={cameraIntentStore}
          controlsBrandAccessory={updateNotice}
          controlsFooterActions={footerActions}
          controlsOnOpenFeedback={openSupportReport}
          controlsOverlay={sourcePicker}
          diagnosticsHudExtraItems={diagnosticsHudExtraItems}
          onRendererFailure={reportRendererFailure}
          onShowUiInFullscreenChange={setShowUiInFullscreen}
          registerStructureExportSampleReader={controller.registerStructureExportSampleReader}
          showCameraControlsWhileIdle
          showUiInFullscreen={showUiInFullscreen}
          topRightOverlay={modeToggle}
        />
      )}
      <LegalTermsDialog
        acceptanceDescription="Accept Tessel's terms to enter Performer Mode."
        acceptanceDismissible={false}
        acceptanceRequestKey={acceptanceRequestKey}
        onAccepted={enterPerformer}
        openRequestKey={termsRequestKey}
      />
      {areLicensesOpen && <LicensesDialog onClose={() => setLicensesOpen(false)} />}
      <ChangelogPanel />
      <SupportReportDialog activeMode={appMode} />
    </AuthoritativePerformerAudioProvider>
  );
}
