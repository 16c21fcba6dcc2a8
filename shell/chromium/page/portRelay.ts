import type { PortAddress, PortToken } from '../documentMessages';

/**
 * Carries ports out of the page, and into it. Their messages pass through a worker of their own, so that a busy page
 * never delays them.
 */
export interface PortRelay {
  /** Takes a port; it stays silent until `connect` says where its other end waits. */
  handOver(port: MessagePort): PortToken;
  connect(port: PortAddress): void;
  /** Makes a port whose other end waits elsewhere. */
  receive(port: PortAddress): MessagePort;
}

export function createPortRelay(workerAddress: string): PortRelay {
  let worker: Worker | null = null;
  const tell = (order: Partial<PortAddress>, ports: MessagePort[]) => {
    worker ??= new Worker(workerAddress, { name: 'port relay' });
    worker.postMessage(order, ports);
  };
  return {
    handOver(port) {
      const token = crypto.randomUUID().replaceAll('-', '');
      tell({ token }, [port]);
      return token;
    },
    connect: (port) => tell(port, []),
    receive(port) {
      const { port1, port2 } = new MessageChannel();
      tell(port, [port2]);
      return port1;
    },
  };
}
