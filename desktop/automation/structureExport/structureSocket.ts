import { createSocket } from 'node:dgram';

/** A socket for datagrams to anywhere. A send settles when the system has taken it, and fails when the socket closes. */
export interface StructureSocket {
  send(bytes: Uint8Array, address: string, port: number): Promise<void>;
  close(): void;
}

export type OpenStructureSocket = (events: {
  onReady(): void;
  onFailed(error: Error): void;
}) => StructureSocket;

export const openStructureSocket: OpenStructureSocket = ({ onReady, onFailed }) => {
  const socket = createSocket('udp4');
  /** The system forgets what is on its way when a socket closes. */
  const pending = new Set<(error: Error) => void>();
  let isClosed = false;
  socket.on('listening', onReady);
  socket.on('error', onFailed);
  socket.on('close', () => {
    if (!isClosed) onFailed(new Error('OSC UDP socket closed unexpectedly'));
  });
  socket.bind(0, '0.0.0.0');
  return {
    send: (bytes, address, port) =>
      new Promise((resolve, reject) => {
        pending.add(reject);
        socket.send(bytes, port, address, (error) => {
          pending.delete(reject);
          if (error) reject(error);
          else resolve();
        });
      }),
    close() {
      if (isClosed) return;
      isClosed = true;
      socket.close();
      for (const reject of pending) reject(new Error('OSC UDP socket is unavailable'));
      pending.clear();
    },
  };
};
