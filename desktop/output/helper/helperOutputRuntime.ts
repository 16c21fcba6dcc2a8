import { projectProgramOutputConfig, wrapConfigureError } from '#shared';
import { publishCompositeOutputStatus } from '../status/compositeStatus';
import { createOutputStatusStore } from '../status/outputStatusStore';
import { assembleOutputRuntime, type OutputRuntimeOptions } from './assembleOutputRuntime';
import { createHelperConfigIngress } from './life/configIngress';
import {
  createHelperUpdateWorkSafetyRuntime,
  type HelperUpdateWorkSafetyOptions,
} from './life/helperUpdateWorkSafety';
import type { HelperOutputController } from './messageLoop';

interface HelperOutputRuntimeOptions extends Omit<OutputRuntimeOptions, 'runUnsafeOutputWork'> {
  readonly sendUpdateWorkSafetyMessage: HelperUpdateWorkSafetyOptions['sendMessage'];
}

/** The main process names one destination; the output knows sinks and a display. */
function projectHelperPhysicalConfig({ programOutput, ...config }: Readonly<Record<string, unknown>>) {
  return { ...config, ...projectProgramOutputConfig(programOutput) };
}

/** The output of this process as the main process leads it: what comes in is fenced, what goes out is put together. */
export function createHelperOutputRuntime({
  sendUpdateWorkSafetyMessage,
  onStatusChange,
  ...options
}: HelperOutputRuntimeOptions) {
  const ingress = createHelperConfigIngress({
    async configure(config, { onAccepted }) {
      try {
        return await output.configureOutput(projectHelperPhysicalConfig(config), { onAccepted });
      } catch (error) {
        throw wrapConfigureError('Helper output runtime configure failed', error);
      }
    },
    getApplication: () => output.getConfigurationApplication(),
    onObservation: () => store.republish(),
  });
  const store = createOutputStatusStore({
    mapStatus(status) {
      const configuration = ingress.getObservation();
      if (!configuration) return status;
      const runtime = { ...status.diagnostics?.runtime, configuration };
      return { ...status, diagnostics: { ...status.diagnostics, runtime } };
    },
    onStatusChange: (status) => status && onStatusChange(status),
  });
  const output = assembleOutputRuntime({
    ...options,
    runUnsafeOutputWork: (work, context) => safety.runUnsafeWork(work, context),
    onStatusChange: (status) => publishCompositeOutputStatus(store, status),
  });
  const safety = createHelperUpdateWorkSafetyRuntime({
    getUpdateWorkSafe: output.getUpdateWorkSafe,
    subscribeUpdateWorkSafe: output.subscribeUpdateWorkSafe,
    sendMessage: sendUpdateWorkSafetyMessage,
  });

  return {
    ...output,
    getOutputStatus: store.getStatus,
    configureFromParent: ingress.configure,
    handleUpdateWorkSafetyMessage: safety.handleMessage,
    disconnectUpdateWorkSafety: safety.dispose,
    dispose() {
      ingress.dispose();
      return output.dispose();
    },
  } satisfies HelperOutputController;
}
