/*
 * Puts a coordinator runtime behind the message connection to a parent process. Messages from the
 * parent become calls on the runtime, and what the runtime's two observers hear goes back as
 * tagged messages. No call is answered directly: the parent learns of results through diagnostics
 * and export messages.
 */
import type { ParentConnection } from '#shell';
import type { CoordinatorDiagnostics } from './coordinatorDiagnostics';
import { createCoordinatorRuntime, type StructureExportSampleRequest } from './coordinatorRuntime';
import type { StructureExportMessage } from './sinkSession';

/** What the coordinator's host tells it when it runs in a process of its own; ports travel beside the first. */
export type ToCoordinatorUtility =
  | {
      readonly type: 'connect-port';
      /**
       * Not used on this side, where ports are told apart by role and sink.
       */
      readonly key: string;
      readonly role: string;
      readonly sink?: string | null;
      readonly generation?: number;
    }
  | {
      readonly type: 'disconnect-port';
      readonly key: string;
      readonly role: string;
      readonly sink?: string | null;
    }
  | { readonly type: 'structure-export-sample-request'; readonly request?: StructureExportSampleRequest };

export type FromCoordinatorUtility =
  | { readonly type: 'diagnostics'; readonly diagnostics: CoordinatorDiagnostics }
  | { readonly type: 'structure-export-message'; readonly message: StructureExportMessage };

/** The coordinator as the whole content of a utility process. */
export function createOutputCoordinatorUtilityRuntime({ parentPort }: { parentPort: ParentConnection }): {
  dispose(): void;
} {
  // Must exist before the runtime is created, because that already tells the first diagnostics.
  const tell = (message: FromCoordinatorUtility) => parentPort.postMessage(message);
  const coordinator = createCoordinatorRuntime({
    onDiagnosticsChange: (diagnostics) => tell({ type: 'diagnostics', diagnostics }),
    onStructureExportMessage: (message) => tell({ type: 'structure-export-message', message }),
  });
  parentPort.on('message', ({ data, ports: [port] }) => {
    const message = data as ToCoordinatorUtility;
    // Only the first port beside the message is taken, and a connect message that brings none is
    // passed over. Whether the port was accepted isn't sent back.
    if (message.type === 'connect-port' && port) coordinator.connectPort({ ...message, port });
    if (message.type === 'disconnect-port') coordinator.disconnectPort(message.role, message.sink);
    if (message.type === 'structure-export-sample-request') {
      // A missing request becomes an empty one, which names no producer and so asks nobody.
      coordinator.postStructureExportSampleRequest(message.request ?? {});
    }
  });
  return { dispose: coordinator.dispose };
}
