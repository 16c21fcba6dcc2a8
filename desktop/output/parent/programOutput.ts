import { type OutputStatus, PROGRAM_MONITOR_CHANNELS, resolveDesktopPerformUnavailableReason } from '#shared';
import type { AppWindow, ChannelRegistry, Shell } from '#shell';
import { createOscStructureExportRuntime } from '../../automation/structureExport/createOscStructureExportRuntime';
import { createPowerMonitorRuntime, readOrchestrationPhase } from '../../life/powerMonitorRuntime';
import { createPowerSaveBlockerRuntime } from '../../life/powerSaveBlockerRuntime';
import { pushTo } from '../../rules/serveContract';
import { createProgramMonitorHost } from '../monitor/programMonitorHost';
import { serveMonitorHost } from '../monitor/serveMonitorHost';
import type { HelperAudioCapture } from './collaborators';
import { createOutputControllerLife } from './outputControllerLife';
import { createParentOutputRuntime, type ParentOutputRuntime } from './parentOutputRuntime';
import { createScriptedLiveInput } from './scriptedLiveInput/scriptedLiveInput';
import {
  publishOutputDisplaysToWindows,
  publishOutputStatusToWindows,
  serveOutputPages,
} from './serveOutputPages';

/** The program output as the rest of the main process sees it. */
export interface ProgramOutput {
  /** Null until somebody has asked for it. */
  getController(): ParentOutputRuntime | null;
  /** Makes it, unless there is one; fails once the application is on its way out. */
  ensureController(): Promise<ParentOutputRuntime>;
  dispose(): Promise<void>;
}

interface ProgramOutputOptions {
  readonly shell: Shell;
  /** Admits the main window's page only. */
  readonly channelHost: ChannelRegistry;
  readonly audioCapture: HelperAudioCapture;
  getMainWindow(): AppWindow | null;
  /** Why nothing new may be started, as a code; null while it may. */
  findRefusal(): string | null;
  /** Hears of each new controller. */
  onController?(controller: ParentOutputRuntime): void;
  onStatus?(status: OutputStatus | null): void;
  onConfigureError?(error: unknown): void;
}

/** Gives the main window its program output, for as long as there is one. */
export function installProgramOutput({
  shell,
  channelHost,
  audioCapture,
  getMainWindow,
  findRefusal,
  onController = () => {},
  onStatus = () => {},
  onConfigureError,
}: ProgramOutputOptions): ProgramOutput {
  const { platform, app } = shell;
  const powerSaveBlocker = createPowerSaveBlockerRuntime({ powerSaveBlocker: shell.powerSaveBlocker });
  const life = createOutputControllerLife({ create: createController, findRefusal });
  const powerMonitor = createPowerMonitorRuntime({
    powerMonitor: shell.powerMonitor,
    getOutputController: life.get,
  });

  function followWindow(controller: ParentOutputRuntime) {
    const window = getMainWindow();
    controller.setOperatorWindow(window);
    window?.once('closed', () => {
      // A show outlives a window that was lost. Without any, there is nobody to lead it.
      if (getMainWindow()) followWindow(controller);
      else void life.dispose();
    });
  }

  function createController() {
    const controller = createParentOutputRuntime({
      ...shell,
      ...createScriptedLiveInput({ getMainWindow }),
      isPackaged: app.isPackaged,
      executablePath: process.execPath,
      appEntryPath: process.argv[1] ?? null,
      env: process.env,
      performUnavailableReason: resolveDesktopPerformUnavailableReason({ platform, env: process.env }),
      audioCapture,
      createStructureExport: createOscStructureExportRuntime,
      createProgramMonitor: (line) =>
        createProgramMonitorHost({
          ...line,
          getMainWindow,
          sharedTextureApi: shell.sharedTextures,
          openTransport: async (options) =>
            (await import('@tessel/vexan')).createMonitorCapabilityTransport(options),
          onState(state) {
            const page = getMainWindow()?.page;
            if (page) pushTo(page, PROGRAM_MONITOR_CHANNELS, 'subscribeState', state);
          },
        }),
      takeBackFocus() {
        const window = getMainWindow();
        if (window?.isVisible()) window.focus();
      },
      onStatusChange(status) {
        powerSaveBlocker.syncOutputPhase(readOrchestrationPhase(status));
        publishOutputStatusToWindows(shell.getAllWindows(), status);
        onStatus(status);
      },
      onDisplaysChange: (displays) => publishOutputDisplaysToWindows(shell.getAllWindows(), displays),
    });
    followWindow(controller);
    onController(controller);
    return controller;
  }

  /** Pages may still ask while the application ends: then there is nothing to tell. */
  const findController = async () => (findRefusal() === null ? life.ensure() : null);
  serveOutputPages(channelHost, findController, { onConfigureError });
  serveMonitorHost(
    channelHost,
    PROGRAM_MONITOR_CHANNELS,
    async () => (await findController())?.programMonitor ?? null,
  );

  return {
    getController: life.get,
    ensureController: life.ensure,
    async dispose() {
      await life.dispose();
      powerMonitor.dispose();
      powerSaveBlocker.dispose();
    },
  };
}
