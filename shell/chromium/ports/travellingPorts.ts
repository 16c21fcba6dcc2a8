import { randomBytes } from 'node:crypto';
import type { Port } from '../../contract';
import type { PortAddress, PortToken } from '../documentMessages';
import type { TokenSockets } from '../pages/tokenSockets';
import { createSocketPort, type FedPort, pumpThroughSocket } from './port';

/** Tells a page's relay where the port that it keeps under a token finds its other end. */
type Connect = (port: PortAddress) => void;

/** A port as it reaches a utility: either the utility connects to an address, or a page will connect to it. */
export type PortForUtility = PortAddress | { readonly token: PortToken };

/** Ports on their way between pages, this process and its utilities. `gone` tells that the other side is no more. */
export interface TravellingPorts {
  fromPage(token: PortToken, connect: Connect, gone: AbortSignal): FedPort;
  /** The page connects to the given address; it holds the port's place from then on. */
  sendToPage(port: Port, gone: AbortSignal): PortAddress;
  /** A page's port that nobody has used here goes on directly: its messages never pass this process. */
  sendToUtility(port: Port, utilityAddress: string, gone: AbortSignal): PortForUtility;
}

interface TravellingPortsOptions {
  readonly sockets: TokenSockets;
  /** Where pages find this process, and where utilities do. */
  readonly pageAddress: string;
  readonly loopbackAddress: () => string;
}

export function createTravellingPorts(options: TravellingPortsOptions): TravellingPorts {
  const { sockets, pageAddress, loopbackAddress } = options;
  const untouched = new WeakMap<Port, { token: PortToken; connect: Connect }>();
  const sent = new WeakSet<Port>();

  const leave = (port: Port) => {
    if (sent.has(port)) throw new Error('This port has been sent already: it belongs to its receiver.');
    sent.add(port);
  };
  const send = (port: Port, address: string, gone: AbortSignal): PortAddress => {
    const token = randomBytes(16).toString('hex');
    let isClosed = false;
    port.on('close', () => (isClosed = true));
    sockets.expect(token, gone).then(
      (socket) => {
        pumpThroughSocket(port, socket);
        // Before anybody had connected; nothing else would ever tell them.
        if (isClosed) socket.close();
      },
      () => port.close(),
    );
    return { token, address };
  };
  return {
    fromPage(token, connect, gone) {
      const fed = createSocketPort(() => {
        untouched.delete(fed.port);
        const socket = sockets.expect(token, gone);
        connect({ token, address: pageAddress });
        return socket;
      });
      untouched.set(fed.port, { token, connect });
      return fed;
    },
    sendToPage(port, gone) {
      leave(port);
      return send(port, pageAddress, gone);
    },
    sendToUtility(port, utilityAddress, gone) {
      leave(port);
      const direct = untouched.get(port);
      if (!direct) return send(port, loopbackAddress(), gone);
      untouched.delete(port);
      direct.connect({ token: direct.token, address: utilityAddress });
      return { token: direct.token };
    },
  };
}
