import { createPortTransportManager, OUTPUT, type OutputBridge, type OutputPortTransfer } from '#shared';
import type { PageShell } from '#shell/page';
import { connectContract } from './connectContract';

export function createOutputBridge(page: Pick<PageShell, 'invoke' | 'send' | 'subscribe'>): OutputBridge {
  const { openPort, closePort, runDebugCommand, ...operations } = connectContract(page, OUTPUT);
  const transports = createPortTransportManager({
    send: page.send,
    subscribeToTransfers: (channel, listener) =>
      page.subscribe(channel, (transfer, ports) => listener(transfer as OutputPortTransfer, ports)),
  });
  return {
    ...operations,
    ...transports,
    debugCommand: (command, payload = null) => runDebugCommand({ command, payload }),
  };
}
