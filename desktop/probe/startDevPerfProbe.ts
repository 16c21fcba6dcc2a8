/*
 * Wires the performance probe server to the objects that do its work. Renderer commands and
 * screenshots come from one helper built on the main window getter, memory readings from a second
 * helper that finds its window through the first, and output operations from the output
 * controller. The caller receives the promise of the probe server.
 */
import type { AppWindow, Shell } from '#shell';
import type { ParentOutputRuntime } from '../output/parent/parentOutputRuntime';
import { createDevPerfProbeServer, type DevPerfProbe } from './devPerfProbeServer';
import { createDevRendererMemoryProbe } from './rendererMemoryProbe';
import { createRendererProbeCommands } from './rendererProbeCommands';

/** Opens the probe over the main window and the outputs that it leads. */
export function startDevPerfProbe({
  shell,
  getMainWindow,
  ensureOutputController: output,
}: {
  readonly shell: Pick<Shell, 'app'>;
  readonly getMainWindow: () => AppWindow | null;
  readonly ensureOutputController: () => Promise<ParentOutputRuntime>;
}): Promise<DevPerfProbe> {
  const renderer = createRendererProbeCommands(getMainWindow);
  const memory = createDevRendererMemoryProbe({
    getWindow: renderer.getMainDesktopWindow,
    getAppMetrics: shell.app.getProcesses,
  });
  return createDevPerfProbeServer({
    enabled: true,
    operations: {
      invokeRendererCommand: renderer.invokeRendererDevPerfProbe,
      captureWindowScreenshot: renderer.captureMainWindowScreenshot,
      // The controller is requested within each output operation, not at start, so starting the
      // probe doesn't ask for it, and a failed request rejects only that operation.
      getOutputStatus: async () => (await output()).getOutputStatus(),
      configureOutput: async (config) => (await output()).configureOutput(config),
      runOutputDebugCommand: async (command, payload) => (await output()).runDebugCommand(command, payload),
      sampleRendererMemory: memory.sample,
      takeRendererHeapSnapshot: memory.takeHeapSnapshot,
      closeRendererDevTools: memory.closeDevTools,
    },
  });
}
