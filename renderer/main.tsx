// The main window's page starts here.
import { createRoot } from 'react-dom/client';
import './theme/theme.css';
import { installNativeAudioCaptureProvider } from './audio/native/nativeCaptureProvider';
import { AppRoot } from './host/AppRoot';
import { LegalStartupGate } from './legal/LegalStartupGate';
import { guardPresses } from './page/guardPresses';
import { keepFocus } from './page/keepFocus';
import { restrainDisabled } from './page/restrainDisabled';
import { initializeRendererCrashReporting, reportRenderingCrash } from './support/crashReporting';
import { startFrameTimeSampling } from './support/frameTimeSampling';
import { AppCrashBoundary } from './visualizer/recovery/AppCrashBoundary';

/**
 * Looked up before any setup, so a page without the element stops with a clear message.
 */
const root = document.getElementById('root');
if (!root) throw new Error('Tessel desktop root element #root is missing.');

// Everything from here to the render is set up first, so that it is in place when the components
// first run. The API may be absent, in which case undefined is passed on.
installNativeAudioCaptureProvider(globalThis.desktopApi?.audioCapture);
initializeRendererCrashReporting('operator');
startFrameTimeSampling();
keepFocus();
guardPresses();
restrainDisabled();

// The boundary is outermost, so an error while rendering the gate reaches onError just like one
// from AppRoot.
createRoot(root).render(
  <AppCrashBoundary
    isShowOnAir={globalThis.desktopApi?.windowControls.isShowOnAir}
    onError={reportRenderingCrash}
    surfaceName="Tessel Desktop"
  >
    <LegalStartupGate>
      <AppRoot />
    </LegalStartupGate>
  </AppCrashBoundary>,
);
