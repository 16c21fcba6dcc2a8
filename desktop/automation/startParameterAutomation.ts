import { join } from 'node:path';
import { isRecord } from '#engine';
import { PARAMETER_AUTOMATION } from '#shared';
import type { ChannelRegistry, Shell } from '#shell';
import { pushTo, serveContract } from '../rules/serveContract';
import { createParameterAutomationConfigStore } from './parameterAutomationConfigStore';
import {
  createParameterAutomationRuntime,
  type ParameterAutomationRuntime,
} from './parameterAutomationRuntime';

/** Lets OSC play Tessel: with the stored settings, for the main window's page, and told to every window. */
export async function startParameterAutomation(
  host: ChannelRegistry,
  { app, getAllWindows }: Pick<Shell, 'app' | 'getAllWindows'>,
): Promise<ParameterAutomationRuntime> {
  const filePath = join(app.getPath('userData'), 'parameter-automation.json');
  const pages = () => getAllWindows().map(({ page }) => page);
  const automation = await createParameterAutomationRuntime({
    store: createParameterAutomationConfigStore({ filePath }),
    publishCommands(commands) {
      for (const page of pages()) pushTo(page, PARAMETER_AUTOMATION, 'subscribeCommands', commands);
    },
    publishStatus(status) {
      for (const page of pages()) pushTo(page, PARAMETER_AUTOMATION, 'subscribeStatus', status);
    },
  });
  serveContract(host, PARAMETER_AUTOMATION, {
    getStatus: automation.getStatus,
    getConfig: automation.getConfig,
    configure: (_, change) => automation.configure(change),
    reportMidiStatus: (_, status) => {
      automation.reportMidiStatus(status);
    },
    reportControllerValues: (_, values) => {
      if (isRecord(values)) automation.reportControllerValues(values);
    },
  });
  return automation;
}
