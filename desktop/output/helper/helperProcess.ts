// The output helper, in the order in which it happens. It is this program started again by the main process, with no
// window for people to work in: it renders the show, brings it to its outputs, and ends with its parent.
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { isRecord } from '#engine';
import {
  OUTPUT,
  OUTPUT_HELPER_MESSAGE_TYPES,
  OUTPUT_HELPER_PARENT_COMMANDS,
  OUTPUT_HELPER_PARENT_PID_ENV,
  OUTPUT_TRANSPORT_ROLE_SINK,
  type OutputDisplayRecord,
  shouldMonitorOutputHelperStdin,
} from '#shared';
import { createShell, type OffscreenWindow } from '#shell';
import { forkCaptureUtility } from '../../capture/forkCaptureUtility';
import { createHelperAudioCaptureRuntime } from '../../capture/helperCaptureRuntime';
import { installDesktopCrashReporting } from '../../crashReports/installDesktopCrashReporting';
import { installProcessCrashDiagnostics, logChildProcessGone } from '../../life/processDiagnostics';
import { createQuitSequence } from '../../life/quitSequence';
import { resolveDesktopRendererLocations } from '../../life/rendererLocations';
import { applyDesktopRuntimeProfile } from '../../life/runtimeProfile';
import { createAuthorizedChannelHost, isIpcFromEntryMainFrame } from '../../rules/authorizedChannelHost';
import { createExternalNavigationPolicy } from '../../rules/externalNavigationPolicy';
import { installDesktopPermissionHandlers } from '../../rules/permissions';
import { pushTo } from '../../rules/serveContract';
import { createDisplayOutputRuntime } from './display/displayOutputRuntime';
import { createHelperOutputRuntime } from './helperOutputRuntime';
import { createParentProcessMonitor } from './life/parentProcessMonitor';
import { installHelperMessageHandlers } from './messageLoop';
import { canUseHelperProcessIpc, createParentChannel } from './parentChannel';
import { resolveDirectDisplayStagePresentation } from './surfaces/directDisplayStagePresentation';
import { createStageWindowFactory } from './surfaces/stageWindow';

/** How long a helper whose parent is gone may take to end in good order. */
const ORPHAN_PATIENCE_MS = 1000;

const { env } = process;
const programFolder = dirname(fileURLToPath(import.meta.url));
const locations = resolveDesktopRendererLocations(programFolder);
const bridge = (name: string) => join(programFolder, 'bridges', `${name}.js`);
const isDebugging = env.TESSEL_OUTPUT_DEBUG === '1';
const isTestApiEnabled = env.TESSEL_OUTPUT_TEST_API === '1' || env.TESSEL_DEV_PERF_PROBE === '1';

// ------------------------------------------------------------------------------------------ while the program loads

const shell = createShell({ ...locations, helper: 'output' });
const { app } = shell;

applyDesktopRuntimeProfile(app);
// The stage of a test hears a file in place of a microphone: that is for its browser to know.
const testAudioFile = app.getSwitchValue('use-file-for-fake-audio-capture');
if (testAudioFile) {
  app.appendSwitch('use-fake-device-for-media-stream');
  app.appendSwitch('use-fake-ui-for-media-stream');
  app.appendSwitch('use-file-for-fake-audio-capture', testAudioFile);
}
const crashReporting = installDesktopCrashReporting({
  app,
  processRole: 'output-helper',
  // Nobody performs before the terms are accepted.
  hasConsent: async () => true,
});
installProcessCrashDiagnostics();

let output: ReturnType<typeof createHelperOutputRuntime> | null = null;
let audioCapture: ReturnType<typeof createHelperAudioCaptureRuntime> | null = null;
const quitSequence = createQuitSequence({
  quit: app.quit,
  // People were asked by the main process, or there is nobody left to ask.
  confirmEnd: async () => true,
  async disposeAppRuntime() {
    audioCapture?.dispose();
    await output?.dispose();
  },
});

const channel = createParentChannel();
const expectedParentPid = Number.parseInt(env[OUTPUT_HELPER_PARENT_PID_ENV] ?? '', 10);
createParentProcessMonitor({
  expectedParentPid,
  stdin: process.stdin,
  monitorStdin: shouldMonitorOutputHelperStdin({
    helperMode: true,
    helperProcessIpc: canUseHelperProcessIpc(process),
    expectedParentPid,
  }),
  processObject: process,
  onParentGone() {
    setTimeout(() => app.exit(0), ORPHAN_PATIENCE_MS).unref();
    quitSequence.begin();
  },
});

app.once('ready', startOutput);
app.on('before-quit', quitSequence.handleBeforeQuit);
app.on('child-process-gone', logChildProcessGone);

// --------------------------------------------------------------------------------------- once windows can be made

function startOutput() {
  if (quitSequence.isQuitting()) return;

  installDesktopPermissionHandlers(shell.sessions);
  const navigationPolicy = createExternalNavigationPolicy({
    allowedInternalUrls: [locations.outputStage, locations.displayOutput],
  });
  app.on('page-created', (page) => {
    navigationPolicy.installWebContents(page);
  });

  // The helper's own browsers see no real screen: the main process says which there are.
  let displays: readonly OutputDisplayRecord[] = [];
  const displayListeners = new Set<() => void>();

  const createStageWindow = createStageWindowFactory({ ...shell, preloadPath: bridge('stage') });
  let newestStage: OffscreenWindow | null = null;

  const types = OUTPUT_HELPER_MESSAGE_TYPES;
  const controller = createHelperOutputRuntime({
    platform: shell.platform,
    env,
    isPackaged: app.isPackaged,
    getGraphicsDevice: () => newestStage?.getGraphicsDevice() ?? null,
    stageUrl: locations.outputStage,
    createStageWindow: (size) => (newestStage = createStageWindow(size)),
    createPortPair: shell.createPortPair,
    getDisplays: () => displays,
    createDisplayOutput: (connections) =>
      createDisplayOutputRuntime({
        ...connections,
        onFocusTaken() {
          channel.invoke(OUTPUT_HELPER_PARENT_COMMANDS.takeBackFocus, null).catch(() => {});
        },
        channels: shell.channels,
        sharedTextureApi: shell.sharedTextures,
        getStageUrl: () => locations.outputStage,
        resolveTarget: (config) => resolveDirectDisplayStagePresentation(displays, config),
        subscribeDisplays(listener) {
          displayListeners.add(listener);
          return () => displayListeners.delete(listener);
        },
        createWindow: ({ windowBounds }) =>
          shell.createWindow({
            ...windowBounds,
            fillsScreen: windowBounds,
            backgroundColor: '#000000',
            bridge: { scriptPath: bridge('display') },
          }),
      }),
    monitor: {
      onReady: (program) => channel.send({ type: types.programMonitorReady, program }),
      onFrame: (frame) => channel.send({ type: types.programMonitorFrame, frame }),
      onError: (failure) => channel.send({ type: types.programMonitorError, failure }),
      onStopped: (identity) => channel.send({ type: types.programMonitorStopped, identity }),
    },
    sendUpdateWorkSafetyMessage: channel.send,
    onStructureExportMessage: (message) => channel.send({ type: types.structureExportMessage, message }),
    requestSourceLiveInputStateChange: (enabled) =>
      channel.invoke(OUTPUT_HELPER_PARENT_COMMANDS.setLiveInputState, { enabled }),
    onStatusChange(status) {
      const page = output?.getStagePage();
      if (page) pushTo(page, OUTPUT, 'subscribeStatus', status);
      channel.send({ type: types.status, status });
    },
    detailedDiagnosticsEnabled: isDebugging || isTestApiEnabled,
    isTestApiEnabled,
    debugLog: isDebugging ? (...values) => console.error('[Tessel output]', ...values) : () => {},
  });
  output = controller;

  // A stage page may ask for its line to the coordinator, for the sound of other programs, and for nothing else.
  const stageHost = createAuthorizedChannelHost({
    registry: shell.channels,
    authorize: (event) => isIpcFromEntryMainFrame(event, locations.outputStage),
  });
  crashReporting.servePages(stageHost);
  const readSink = (request: unknown) =>
    isRecord(request) && request.role === OUTPUT_TRANSPORT_ROLE_SINK ? request.sink : null;
  stageHost.on(OUTPUT.openPort.tells, ({ sender }, request) => {
    controller.openSinkConnection(readSink(request), sender);
  });
  stageHost.on(OUTPUT.closePort.tells, ({ sender }, request) => {
    controller.closeSinkConnection(readSink(request), sender);
  });

  const capture = createHelperAudioCaptureRuntime({
    app,
    channelHost: stageHost,
    createUtility: () => forkCaptureUtility(shell, programFolder),
    sendHelperMessage: (data) => channel.send({ type: types.audioCapture, data }),
    invokeHelperParentCommand: (payload) =>
      channel.invoke(OUTPUT_HELPER_PARENT_COMMANDS.audioCapture, payload),
  });
  audioCapture = capture;

  installHelperMessageHandlers({
    channel,
    controller,
    quit: quitSequence.begin,
    onAudioCapture: capture.handleMessage,
    onDisplays(connected) {
      displays = connected;
      for (const listener of displayListeners) listener();
    },
  });
}
