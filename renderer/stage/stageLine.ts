import {
  type OutputPortTransport,
  type OutputSink,
  type PortMessage,
  type PortTransportManager,
  STAGE_READY_MESSAGE_TYPE,
} from '#shared';

/** The stage's line to the coordinator, through however many ports. Each new port starts another session. */
export interface StageLine {
  /** Begins anew, with a transport of its own. */
  open(): void;
  isOpen(): boolean;
  post(type: string, payload: unknown, transfer?: readonly object[]): void;
  /** Does one thing after the other; what is still waiting when the port changes is never done. */
  enqueue(task: () => unknown): void;
  /** Tells whether the port is still the one of this moment. */
  watchPort(): () => boolean;
  close(): void;
}

interface StageLineOptions {
  readonly sink: OutputSink;
  readonly createSinkTransport: PortTransportManager['createSinkTransport'];
  /** Nothing holds any more that the last port had settled. */
  reset(reason: 'transport-reconnected' | 'transport-closed'): void;
  hear(message: PortMessage): void;
}

export function createStageLine({ sink, createSinkTransport, reset, hear }: StageLineOptions): StageLine {
  let transport: OutputPortTransport | null = null;
  let port = {};
  let queue: Promise<unknown> = Promise.resolve();

  function begin(reason: Parameters<typeof reset>[0]) {
    port = {};
    queue = Promise.resolve();
    reset(reason);
  }

  function watchPort() {
    const present = port;
    return () => port === present;
  }

  function close() {
    const former = transport;
    transport = null;
    if (!former) return;
    begin('transport-closed');
    former.close();
  }

  const line: StageLine = {
    open() {
      close();
      transport = createSinkTransport(sink);
      const announce = () => line.post(STAGE_READY_MESSAGE_TYPE, { sink });
      transport.onMessage((message) => hear(message as PortMessage));
      transport.onReconnect(() => {
        begin('transport-reconnected');
        announce();
      });
      announce();
    },
    isOpen: () => transport !== null,
    post: (type, payload, transfer) => transport?.postMessage({ type, payload }, transfer),
    enqueue(task) {
      const isWanted = watchPort();
      queue = queue
        .then(() => (isWanted() ? task() : undefined))
        .catch((error) => console.error('[Tessel stage] A message could not be dealt with', error));
    },
    watchPort,
    close,
  };
  return line;
}
