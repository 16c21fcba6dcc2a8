import type { ChildProcess } from 'node:child_process';
import { PROGRAM_MONITOR_CHANNELS } from '#shared';
import type { AppWindow, SharedTextures } from '#shell';
import { pushTo } from '../../rules/serveContract';
import {
  createProgramMonitorHost,
  type ProgramMonitorHost,
  type ProgramMonitorHostOptions,
} from './programMonitorHost';

/** How the host reaches the helper that makes its pictures. */
export type ProducerLine = Pick<ProgramMonitorHostOptions<ChildProcess>, 'invokeProducer' | 'notifyProducer'>;

/** The preview in the main window. The output module is loaded for its first picture, and never without a helper. */
export function createMainWindowMonitor(
  { getMainWindow, sharedTextures }: { getMainWindow(): AppWindow | null; sharedTextures: SharedTextures },
  line: ProducerLine,
): ProgramMonitorHost<ChildProcess> {
  return createProgramMonitorHost({
    ...line,
    getMainWindow,
    sharedTextureApi: sharedTextures,
    async openTransport(options) {
      const { createMonitorCapabilityTransport } = await import('@tessel/vexan');
      return createMonitorCapabilityTransport(options);
    },
    onState(state) {
      const page = getMainWindow()?.page;
      if (page && !page.isDestroyed()) pushTo(page, PROGRAM_MONITOR_CHANNELS, 'subscribeState', state);
    },
  });
}
