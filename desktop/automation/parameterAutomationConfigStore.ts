import {
  DEFAULT_PARAMETER_AUTOMATION_CONFIG,
  normalizeParameterAutomationConfig,
  type ParameterAutomationConfig,
} from '#shared';
import { createStoredRecord } from '../life/storedRecord';

/** The file in which the automation settings outlive the application. */
export interface ParameterAutomationConfigStore {
  /** A missing or damaged file counts as the defaults; one that can't be read is a failure. */
  load(): Promise<ParameterAutomationConfig>;
  save(next: unknown): Promise<ParameterAutomationConfig>;
  getConfig(): ParameterAutomationConfig;
}

export function createParameterAutomationConfigStore({
  filePath,
}: {
  filePath: string;
}): ParameterAutomationConfigStore {
  const record = createStoredRecord(filePath);
  let config = DEFAULT_PARAMETER_AUTOMATION_CONFIG;
  return {
    async load() {
      const { midi, ...stored } = normalizeParameterAutomationConfig(await record.read());
      // Nobody remembers a learn from last time, and the first knob to move would lose what it does.
      config = { ...stored, midi: { ...midi, learnTargets: [] } };
      return config;
    },
    async save(next) {
      config = normalizeParameterAutomationConfig(next, config);
      await record.write(config);
      return config;
    },
    getConfig: () => config,
  };
}
