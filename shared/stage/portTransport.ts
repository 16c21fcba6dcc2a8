import type { OutputSink } from '../output/outputStageAddress';
import {
  buildOutputConnectionKey,
  OUTPUT_PORT_CLOSE_CHANNEL,
  OUTPUT_PORT_OPEN_CHANNEL,
  OUTPUT_PORT_TRANSFER_CHANNEL,
  OUTPUT_TRANSPORT_ROLE_SINK,
  OUTPUT_TRANSPORT_ROLE_SOURCE,
  type OutputPortRequest,
  type OutputPortTransfer,
  type PortMessage,
} from './portProtocol';

export const DEFAULT_OPEN_RETRY_DELAY_MS = 250;
/** How far apart two ports may arrive that were asked for one after the other. */
const LATE_PORT_PATIENCE_MS = 1000;

/** The port that a page now talks through. */
export interface PortConnection {
  readonly generation: number;
  /** The page had another one before. */
  readonly reconnected: boolean;
}

/** A page's line to the output coordinator. It outlives its ports: whatever is posted between two of them waits. */
export interface OutputPortTransport {
  onMessage(listener: (message: unknown) => void): () => void;
  /** Hears of every port, and at once of the one that is there. What it posts goes out before all that waited. */
  onConnected(listener: (connection: PortConnection) => void): () => void;
  /** Hears of every port but the first. */
  onReconnect(listener: (connection: PortConnection) => void): () => void;
  isConnected(): boolean;
  postMessage(message: PortMessage, transfer?: readonly object[]): void;
  close(): void;
}

/** Gets ports for a page, which can't make one that reaches the coordinator itself. */
export interface PortTransportManager {
  createSourceTransport(): OutputPortTransport;
  createSinkTransport(sink: OutputSink): OutputPortTransport;
}

interface PortTransportChannels {
  subscribeToTransfers(
    channel: string,
    listener: (transfer: OutputPortTransfer, ports: readonly MessagePort[]) => void,
  ): unknown;
  send(channel: string, request: OutputPortRequest): void;
}

type AttachPort = (port: MessagePort, generation: number) => void;

function createListeners<Value>() {
  const listeners = new Set<(value: Value) => void>();
  return {
    add(listener: (value: Value) => void): () => void {
      if (typeof listener !== 'function') return () => {};
      listeners.add(listener);
      return () => {
        listeners.delete(listener);
      };
    },
    tell(value: Value) {
      for (const listener of listeners) listener(value);
    },
    clear: () => listeners.clear(),
  };
}

export function createPortTransportManager({
  subscribeToTransfers,
  send,
}: PortTransportChannels): PortTransportManager {
  const attachers = new Map<string, AttachPort>();

  subscribeToTransfers(OUTPUT_PORT_TRANSFER_CHANNEL, (transfer, [port]) => {
    const attach = attachers.get(transfer?.key);
    if (attach && port) attach(port, transfer.generation ?? 0);
    else port?.close();
  });

  function createTransport(request: OutputPortRequest): OutputPortTransport {
    const key = buildOutputConnectionKey(request.role, request.sink);
    const messages = createListeners<unknown>();
    const connections = createListeners<PortConnection>();
    const reconnections = createListeners<PortConnection>();
    let waiting: { message: PortMessage; transfer: readonly object[] }[] = [];
    let port: MessagePort | null = null;
    let connection: PortConnection | null = null;
    let generation = -1;
    let hasConnected = false;
    let isClosed = false;
    let retry: ReturnType<typeof setTimeout> | undefined;
    let questions = 0;

    const hear = (event: object) => messages.tell((event as MessageEvent).data);

    /** Asks now, and again until a port is there. */
    function askForPort() {
      questions += 1;
      send(OUTPUT_PORT_OPEN_CHANNEL, request);
      retry = setTimeout(askForPort, DEFAULT_OPEN_RETRY_DELAY_MS);
    }

    function askAnew() {
      questions = 0;
      askForPort();
    }

    function letGo() {
      port?.removeEventListener('message', hear);
      port?.removeEventListener('close', replace);
      const former = port;
      port = null;
      connection = null;
      return former;
    }

    function replace() {
      letGo();
      // Each answer ends the port before it. Another one may be on its way, which a new question would end as well,
      // and so on: where answers take long, no port would ever last.
      if (questions > 1) retry = setTimeout(askAnew, LATE_PORT_PATIENCE_MS);
      else askAnew();
    }

    function attach(next: MessagePort, nextGeneration: number) {
      if (isClosed || nextGeneration < generation) return next.close();
      const former = letGo();
      clearTimeout(retry);
      generation = nextGeneration;
      port = next;
      const current = { generation, reconnected: hasConnected };
      connection = current;
      hasConnected = true;
      next.addEventListener('message', hear);
      next.addEventListener('close', replace);
      next.start();
      if (former !== next) former?.close();
      connections.tell(current);
      if (current.reconnected) reconnections.tell(current);
      const queued = waiting;
      waiting = [];
      for (const { message, transfer } of queued) transport.postMessage(message, transfer);
    }

    const transport: OutputPortTransport = {
      onMessage: messages.add,
      onConnected(listener) {
        const stop = connections.add(listener);
        if (connection && typeof listener === 'function') listener(connection);
        return stop;
      },
      onReconnect: reconnections.add,
      isConnected: () => port !== null,
      postMessage(message, transfer = []) {
        const list = Array.isArray(transfer) ? [...transfer] : [];
        if (port) port.postMessage(message, list);
        else if (!isClosed) waiting.push({ message, transfer: list });
      },
      close() {
        if (isClosed) return;
        isClosed = true;
        clearTimeout(retry);
        attachers.delete(key);
        send(OUTPUT_PORT_CLOSE_CHANNEL, request);
        letGo()?.close();
        waiting = [];
        for (const listeners of [messages, connections, reconnections]) listeners.clear();
      },
    };

    attachers.set(key, attach);
    askForPort();
    return transport;
  }

  return {
    createSourceTransport: () => createTransport({ role: OUTPUT_TRANSPORT_ROLE_SOURCE, sink: null }),
    createSinkTransport: (sink) => createTransport({ role: OUTPUT_TRANSPORT_ROLE_SINK, sink }),
  };
}
