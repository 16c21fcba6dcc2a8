/*
 * Wraps a forked utility process as a hosted coordinator: calls turn into messages posted to it,
 * and its messages come back as calls on `events`. No call waits for a reply, so a returned true
 * says only that the message was posted. The `wanted` flag, shared by `dispose` and the exit
 * listener, tells an end that was asked for from a loss.
 */
import type { Port, UtilityProcess } from '#shell';
import type { FromCoordinatorUtility, ToCoordinatorUtility } from '../../coordinator/coordinatorUtility';
import type { CoordinatorEvents, HostedCoordinator } from './coordinatorHost';

/** The coordinator in a process of its own, which takes nothing down with it when it dies. */
export function createCoordinatorProcess({
  forkUtility,
  events,
}: {
  /** Starts the coordinator's utility entry. */
  forkUtility(): UtilityProcess;
  readonly events: CoordinatorEvents;
}): HostedCoordinator {
  const utility = forkUtility();
  const tell = (message: ToCoordinatorUtility, ports?: Parameters<UtilityProcess['postMessage']>[1]) =>
    utility.postMessage(message, ports);
  let wanted = true;

  utility.on('message', (data) => {
    const message = data as FromCoordinatorUtility;
    if (message.type === 'diagnostics') events.onDiagnosticsChange(message.diagnostics);
    if (message.type === 'structure-export-message') events.onStructureExportMessage(message.message);
  });
  utility.on('exit', () => {
    if (wanted) events.onLost();
  });

  return {
    connectPort({ role, sink, port, generation }) {
      tell({ type: 'connect-port', key: '', role, sink, generation }, [port as Port]);
      return true;
    },
    disconnectPort: (role, sink) => tell({ type: 'disconnect-port', key: '', role, sink }),
    postStructureExportSampleRequest(request) {
      tell({ type: 'structure-export-sample-request', request });
      return true;
    },
    dispose() {
      // Cleared before the kill, because the exit listener reads it: an exit after this point must
      // not reach `onLost`.
      wanted = false;
      utility.kill();
    },
  };
}
