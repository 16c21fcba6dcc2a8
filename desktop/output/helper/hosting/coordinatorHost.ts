import {
  buildOutputConnectionKey,
  type MirrorObserver,
  notifyMirrorObserver,
  OUTPUT_PORT_TRANSFER_CHANNEL,
  OUTPUT_TRANSPORT_ROLE_SINK,
  OUTPUT_TRANSPORT_ROLE_SOURCE,
} from '#shared';
import type { Page, Port } from '#shell';
import {
  type CoordinatorDiagnostics,
  createEmptyDiagnostics,
} from '../../coordinator/coordinatorDiagnostics';
import {
  type CoordinatorRuntime,
  createCoordinatorRuntime,
  type StructureExportSampleRequest,
} from '../../coordinator/coordinatorRuntime';
import type { StructureExportMessage } from '../../coordinator/sinkSession';

/** What the coordinator reports, and how its host fares. */
export interface HostedCoordinatorDiagnostics extends CoordinatorDiagnostics {
  readonly alive: boolean;
  readonly connected: boolean;
  readonly restartCount: number;
}

export interface CoordinatorHostOptions {
  createPortPair(): readonly [Port, Port];
  /** Hears the whole of it after each change, for the first time while the host is being made. */
  readonly onDiagnosticsChange?: MirrorObserver<[HostedCoordinatorDiagnostics]>;
  readonly onStructureExportMessage?: MirrorObserver<[StructureExportMessage]>;
}

/**
 * Gives the coordinator its ports, and a new coordinator all of them again. The main window is far away: its messages
 * come and go through the helper's line to the main process.
 */
interface CoordinatorHost {
  /** True when the stage page has a port. */
  openSinkConnection(sink: string, page: Page): boolean;
  clearSink(sink: string): void;
  attachHelperSourceBridge(send: (message: unknown) => unknown): void;
  detachHelperSourceBridge(): void;
  postHelperSourceMessage(message: unknown): void;
  postStructureExportSampleRequest(request: StructureExportSampleRequest): boolean;
  getDiagnostics(): HostedCoordinatorDiagnostics;
  restart(): void;
  dispose(): void;
}

const GONE = { ...createEmptyDiagnostics(), alive: false, connected: false };

export function createCoordinatorHost({
  createPortPair,
  onDiagnosticsChange,
  onStructureExportMessage,
}: CoordinatorHostOptions): CoordinatorHost {
  let diagnostics: HostedCoordinatorDiagnostics = { ...GONE, restartCount: 0 };
  let coordinator: CoordinatorRuntime | null = null;
  const stages = new Map<string, Page>();
  let sendToSource: ((message: unknown) => unknown) | null = null;
  let sourcePort: Port | null = null;
  /** Rises with every port, so that each is newer than the one it replaces, whoever had that. */
  let generation = 0;
  /** What the main window said before its bridge was there. */
  let early: unknown[] = [];

  function emit(changes: Partial<HostedCoordinatorDiagnostics>) {
    diagnostics = { ...diagnostics, ...changes };
    notifyMirrorObserver(onDiagnosticsChange, diagnostics);
  }

  function connectSource() {
    if (!sendToSource || !coordinator) return;
    const [own, far] = createPortPair();
    sourcePort = own;
    own.on('message', ({ data }) => {
      if (sourcePort === own) sendToSource?.(data);
    });
    own.start();
    coordinator.connectPort({ role: OUTPUT_TRANSPORT_ROLE_SOURCE, port: far, generation: ++generation });
    for (const message of early.splice(0)) own.postMessage(message);
  }

  function connectSink(sink: string, page: Page): boolean {
    if (!coordinator) return false;
    const role = OUTPUT_TRANSPORT_ROLE_SINK;
    const [own, far] = createPortPair();
    generation++;
    const key = buildOutputConnectionKey(role, sink);
    page.send(OUTPUT_PORT_TRANSFER_CHANNEL, { key, role, sink, generation }, [far]);
    return coordinator.connectPort({ role, sink, port: own, generation });
  }

  function start() {
    coordinator = createCoordinatorRuntime({
      onDiagnosticsChange: ({ sinks, ...reported }) =>
        // A new coordinator knows nothing of stages that haven't come back to it yet.
        emit({ ...reported, alive: true, connected: true, sinks: { ...diagnostics.sinks, ...sinks } }),
      onStructureExportMessage,
    });
    connectSource();
    for (const [sink, page] of stages) connectSink(sink, page);
  }

  start();

  return {
    openSinkConnection(sink, page) {
      if (page.isDestroyed()) return false;
      stages.set(sink, page);
      return connectSink(sink, page);
    },
    clearSink(sink) {
      stages.delete(sink);
      coordinator?.disconnectPort(OUTPUT_TRANSPORT_ROLE_SINK, sink);
    },
    attachHelperSourceBridge(send) {
      sendToSource = send;
      connectSource();
    },
    detachHelperSourceBridge() {
      sendToSource = null;
      sourcePort = null;
      early = [];
      coordinator?.disconnectPort(OUTPUT_TRANSPORT_ROLE_SOURCE);
    },
    postHelperSourceMessage(message) {
      if (sourcePort) sourcePort.postMessage(message);
      else early.push(message);
    },
    postStructureExportSampleRequest: (request) =>
      coordinator?.postStructureExportSampleRequest(request) === true,
    getDiagnostics: () => diagnostics,
    restart() {
      coordinator?.dispose();
      emit({ restartCount: diagnostics.restartCount + 1 });
      start();
    },
    dispose() {
      sendToSource = null;
      sourcePort = null;
      stages.clear();
      coordinator?.dispose();
      coordinator = null;
      emit(GONE);
    },
  };
}
