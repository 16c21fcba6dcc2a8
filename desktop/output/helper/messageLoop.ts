import { isRecord, readErrorMessage } from '#engine';
import {
  type MessageToOutputHelper,
  OUTPUT_HELPER_MESSAGE_TYPES,
  OUTPUT_HELPER_VERSIONS,
  type OutputHelperCommand,
  type OutputHelperMessage,
} from '#shared';
import type { ParentChannel } from './parentChannel';

/** The helper's output system, as its parent leads it. */
export interface HelperOutputController {
  getOutputStatus(): unknown;
  /** Resolves with the receipt as soon as the configuration is accepted. */
  configureFromParent(
    config: Record<string, unknown>,
    identity: OutputHelperMessage<'invoke'>['configuration'],
  ): Promise<unknown>;
  runDebugCommand(command: unknown, payload: unknown): unknown;
  configureProgramMonitor(request: unknown): Promise<unknown>;
  activateProgramMonitor(binding: unknown): boolean;
  deactivateProgramMonitor(identity: unknown): boolean;
  releaseProgramMonitor(lease: unknown): void;
  /** The main window has a port: what the coordinator has to tell it goes through `send`. */
  attachHelperSourceBridge(send: (message: unknown) => boolean): void;
  detachHelperSourceBridge(): void;
  postHelperSourceMessage(message: unknown): void;
  postStructureExportSampleRequest(request: unknown): void;
  /** True when the message was about update work, and has been dealt with. */
  handleUpdateWorkSafetyMessage(message: MessageToOutputHelper): boolean;
  /** Nobody is left who could permit anything. */
  disconnectUpdateWorkSafety(): void;
  dispose(): Promise<void>;
}

const COMMANDS: Record<
  OutputHelperCommand,
  (controller: HelperOutputController, invoke: OutputHelperMessage<'invoke'>) => unknown
> = {
  'get-status': (controller) => controller.getOutputStatus(),
  'configure-program-monitor': (controller, { payload }) => controller.configureProgramMonitor(payload),
  'activate-program-monitor': (controller, { payload }) => controller.activateProgramMonitor(payload),
  'deactivate-program-monitor': (controller, { payload }) => controller.deactivateProgramMonitor(payload),
  'configure-output': (controller, { payload, configuration }) =>
    controller.configureFromParent(isRecord(payload) ? payload : {}, configuration),
  'run-debug-command': (controller, { payload }) => {
    const { command, payload: inner } = isRecord(payload) ? payload : {};
    return controller.runDebugCommand(command || null, inner || null);
  },
  shutdown: (controller) => controller.dispose().then(() => null),
};

interface HelperMessageLoopOptions {
  readonly channel: ParentChannel;
  readonly controller: HelperOutputController;
  /** Takes everything down and ends the process; may be asked more than once. */
  quit(): void;
  /** Hears the relay of the capture service. */
  onAudioCapture?(data: string): void;
  /** Hears which displays the computer has, with every change. */
  onDisplays?(displays: OutputHelperMessage<'displays'>['displays']): void;
}

/**
 * Does what the parent asks, each request as it arrives, without waiting for the one before. Begins by telling the
 * parent that it may ask, and ends the process when the parent says so or is gone.
 */
export function installHelperMessageHandlers({
  channel,
  controller,
  quit,
  onAudioCapture,
  onDisplays,
}: HelperMessageLoopOptions): void {
  const types = OUTPUT_HELPER_MESSAGE_TYPES;

  async function answer(message: OutputHelperMessage<'invoke'>) {
    const { command, requestId } = message;
    try {
      if (!Object.hasOwn(COMMANDS, command)) throw new Error(`Unknown output helper command: ${command}`);
      const result = await COMMANDS[command](controller, message);
      channel.send({ type: types.response, requestId, result });
    } catch (error) {
      const code = (error as { code?: unknown } | null)?.code;
      const errorCode = typeof code === 'string' ? code : null;
      channel.send({ type: types.response, requestId, error: readErrorMessage(error), errorCode });
    }
    // Also after a clean-up that failed: half a helper is worse than none.
    if (command === 'shutdown') quit();
  }

  function handle(message: MessageToOutputHelper) {
    if (controller.handleUpdateWorkSafetyMessage(message)) return;
    switch (message.type) {
      case types.invoke:
        answer(message);
        break;
      case types.parentResponse:
        channel.settle(message.requestId, message.error, message.result);
        break;
      case types.sourceAttach:
        controller.attachHelperSourceBridge((inner) =>
          channel.send({ type: types.sourceMessage, message: inner }),
        );
        break;
      case types.sourceDetach:
        controller.detachHelperSourceBridge();
        break;
      case types.sourceMessage:
        controller.postHelperSourceMessage(message.message ?? null);
        break;
      case types.structureExportSampleRequest:
        controller.postStructureExportSampleRequest(message.request ?? null);
        break;
      case types.programMonitorRelease:
        controller.releaseProgramMonitor(message.lease);
        break;
      case types.audioCapture:
        onAudioCapture?.(message.data);
        break;
      case types.displays:
        onDisplays?.(message.displays);
        break;
    }
  }

  channel.open({
    onMessage: handle,
    onLost() {
      controller.disconnectUpdateWorkSafety();
      quit();
    },
  });
  channel.send({ type: types.ready, ...OUTPUT_HELPER_VERSIONS });
}
