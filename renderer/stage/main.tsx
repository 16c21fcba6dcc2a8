// The page that renders the program starts here.
import { createRoot } from 'react-dom/client';
import type { StagePageApi } from '#shared';
import { installNativeAudioCaptureProvider } from '../audio/native/nativeCaptureProvider';
import { initializeRendererCrashReporting, reportRenderingCrash } from '../support/crashReporting';
import { AppCrashBoundary } from '../visualizer/recovery/AppCrashBoundary';
import { OutputStageApp } from './OutputStageApp';

const root = document.getElementById('root');
if (!root) throw new Error('Tessel output-stage root element #root is missing.');

/**
 * A global that the page must already have when this module runs; the cast means that its shape
 * isn't checked here.
 */
const api = desktopApi as unknown as StagePageApi;
// Installed before the first render, so that the provider is in place when components begin to
// run.
installNativeAudioCaptureProvider(api.audioCapture);
initializeRendererCrashReporting('stage');
createRoot(root).render(
  <AppCrashBoundary onError={reportRenderingCrash} surfaceName="Tessel Output">
    <OutputStageApp address={location.href} api={api} />
  </AppCrashBoundary>,
);
