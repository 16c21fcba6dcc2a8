import type { PageContract } from '../pageContract';
import type { ParameterAutomationCommand } from './automationCommand';
import type { ParameterAutomationConfig, ParameterAutomationConfigPatch } from './parameterAutomationConfig';
import type {
  ParameterAutomationControllerValues,
  ParameterAutomationMidiStatus,
  ParameterAutomationStatus,
} from './parameterAutomationStatus';

/** What the main window's page and the main process tell each other about automation. */
export interface ParameterAutomationOperations {
  getStatus(): Promise<ParameterAutomationStatus>;
  getConfig(): Promise<ParameterAutomationConfig>;
  /** Resolves once the change is applied and stored. */
  configure(change: ParameterAutomationConfigPatch): Promise<ParameterAutomationStatus>;
  /** What has come in at once comes over at once, in its order. */
  subscribeCommands(listener: (commands: readonly ParameterAutomationCommand[]) => void): () => void;
  subscribeStatus(listener: (status: ParameterAutomationStatus) => void): () => void;
  reportMidiStatus(status: ParameterAutomationMidiStatus): void;
  reportControllerValues(values: ParameterAutomationControllerValues): void;
}

export const PARAMETER_AUTOMATION: PageContract<ParameterAutomationOperations> = {
  getStatus: { asks: 'parameter-automation-get-status' },
  getConfig: { asks: 'parameter-automation-get-config' },
  configure: { asks: 'parameter-automation-configure' },
  subscribeCommands: { hears: 'parameter-automation-command' },
  subscribeStatus: { hears: 'parameter-automation-status' },
  reportMidiStatus: { tells: 'parameter-automation-midi-status' },
  reportControllerValues: { tells: 'parameter-automation-controller-values' },
};
