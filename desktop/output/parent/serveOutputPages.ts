import { isRecord } from '#engine';
import {
  notifyMirrorObserver,
  OUTPUT,
  OUTPUT_TRANSPORT_ROLE_SOURCE,
  type OutputDisplayRecord,
  type OutputStatus,
} from '#shared';
import type { AppWindow, ChannelRegistry } from '#shell';
import { pushTo, serveContract } from '../../rules/serveContract';
import type { ParentOutputRuntime } from './parentOutputRuntime';

/** Answers what the main window asks about outputs. Without a controller there is nothing to tell, and nothing done. */
export function serveOutputPages(
  host: ChannelRegistry,
  getController: () => Promise<ParentOutputRuntime | null>,
  { onConfigureError }: { onConfigureError?(error: unknown): void } = {},
): void {
  const tell = (act: (controller: ParentOutputRuntime) => void) => {
    getController().then(
      (controller) => controller && act(controller),
      () => {},
    );
  };
  serveContract(host, OUTPUT, {
    getOutputStatus: async () => (await getController())?.getOutputStatus() ?? null,
    async configureOutput(_event, patch) {
      try {
        return (await (await getController())?.configureOutput(patch)) ?? null;
      } catch (error) {
        notifyMirrorObserver(onConfigureError, error);
        throw error;
      }
    },
    async restartOutput() {
      await (await getController())?.restartOutput();
    },
    getAvailableDisplays: async () => (await getController())?.getAvailableDisplays() ?? [],
    async runDebugCommand(_event, request) {
      const { command = null, payload = null } = isRecord(request) ? request : {};
      return (await getController())?.runDebugCommand(command, payload) ?? null;
    },
    sendLocalAuthoritativeCommand: async () => ({
      ok: false,
      error: 'Local rendering handles commands in the renderer.',
    }),
    async pushRendererDiagnostics(_event, snapshot) {
      const controller = await getController();
      controller?.updateRendererDiagnostics(snapshot);
      return controller && { ok: true };
    },
    // The stage pages, which are the sinks, live in the helper.
    openPort({ sender }, request) {
      if (isRecord(request) && request.role === OUTPUT_TRANSPORT_ROLE_SOURCE) {
        tell((controller) => controller.openSourceConnection(sender));
      }
    },
    closePort({ sender }, request) {
      if (isRecord(request)) tell((controller) => controller.closeConnection(request.role, sender));
    },
  });
}

export function publishOutputStatusToWindows(
  windows: readonly AppWindow[],
  status: OutputStatus | null,
): void {
  for (const { page } of windows) {
    pushTo(page, OUTPUT, 'subscribeStatus', status);
    const bridgeStatus = status?.diagnostics?.runtime?.bridgeStatus ?? null;
    pushTo(page, OUTPUT, 'subscribeAuthoritativeBridgeStatus', bridgeStatus);
  }
}

export function publishOutputDisplaysToWindows(
  windows: readonly AppWindow[],
  displays: readonly OutputDisplayRecord[],
): void {
  for (const { page } of windows) pushTo(page, OUTPUT, 'subscribeAvailableDisplays', displays);
}
