// The main window's page bridge: what the page may use of the main process, as the global `desktopApi`. Its members
// keep the order in which people read them; whatever listens is built before the record is exposed.
import {
  CHANGELOG,
  CLIPBOARD,
  type DesktopApi,
  FILES,
  LEGAL,
  PARAMETER_AUTOMATION,
  SUPPORT,
  UPDATES,
  WINDOW,
} from '#shared';
import { page } from '#shell/page';
import { createAudioCapturePageBridge } from './audioCaptureBridge';
import { connectContract } from './connectContract';
import { createDesktopWindowController } from './desktopWindowController';
import { createProgramMonitorConsumer } from './monitor/programMonitorConsumer';
import { createOutputBridge } from './outputBridge';
import { relayCrashReports } from './relayCrashReports';

relayCrashReports(page);
const files = connectContract(page, FILES);
const windowControls = createDesktopWindowController(connectContract(page, WINDOW), page.onReconnect);

const desktopApi = {
  openFile: files.openFile,
  demoAudio: { readFile: files.readDemoAudio },
  isStored: files.isStored,
  devPerfProbeEnabled: page.values.devPerfProbeEnabled === true,
  platform: page.platform,
  windowControls,
  legal: connectContract(page, LEGAL),
  changelog: connectContract(page, CHANGELOG),
  support: connectContract(page, SUPPORT),
  clipboard: connectContract(page, CLIPBOARD),
  output: { ...createOutputBridge(page), programMonitor: createProgramMonitorConsumer({ page }) },
  parameterAutomation: connectContract(page, PARAMETER_AUTOMATION),
  updates: connectContract(page, UPDATES),
  audioCapture: createAudioCapturePageBridge(page),
} satisfies DesktopApi;

page.expose('desktopApi', desktopApi);
