import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { WebSocket } from 'ws';
import type { ParentConnection, Port } from '../../contract';
import type { PortAddress } from '../documentMessages';
import { createEvents } from '../events';
import { PAGE_ORIGIN } from '../pages/pageAddresses';
import { createTokenSockets } from '../pages/tokenSockets';
import { createSocketPort } from '../ports/port';
import type { PortForUtility } from '../ports/travellingPorts';
import type { FromUtility, ToUtility } from './utilityMessages';

/** A page that hasn't connected its port by then is gone. */
const PATIENCE_MS = 60_000;

function connect({ token, address }: PortAddress): Promise<WebSocket> {
  const socket = new WebSocket(address + token, { origin: PAGE_ORIGIN, perMessageDeflate: false });
  return new Promise((resolve, reject) => {
    socket.on('open', () => {
      // In this very turn: what follows the handshake at once would find nobody listening.
      socket.pause();
      resolve(socket);
    });
    socket.on('error', (error) => {
      socket.terminate();
      reject(error);
    });
  });
}

/** For the script of a utility process: its line to the process that started it. It ends with that process. */
export function connectToParent(): ParentConnection {
  // Until somebody listens, Node keeps what comes.
  const { events, emit } = createEvents<{ message: [{ data: unknown; ports: readonly Port[] }] }>(() => {
    process.off('message', receive).on('message', receive);
  });
  const server = createServer((_request, response) => response.writeHead(404).end());
  const sockets = createTokenSockets(PAGE_ORIGIN);
  sockets.serve(server);
  const tell = (message: FromUtility) => process.send?.(message);

  const open = (port: PortForUtility) => {
    const held = createSocketPort(() =>
      'address' in port ? connect(port) : sockets.expect(port.token, AbortSignal.timeout(PATIENCE_MS)),
    );
    held.connect();
    return held.port;
  };

  server.listen(0, '127.0.0.1', () =>
    tell({ address: `ws://127.0.0.1:${(server.address() as AddressInfo).port}${sockets.path}` }),
  );
  function receive(message: unknown) {
    const { data, ports } = message as ToUtility;
    emit('message', { data, ports: ports.map(open) });
  }
  process.on('disconnect', () => process.exit());
  return { ...events, postMessage: (data) => tell({ data }) };
}
