// The worker behind `createPortRelay`: pumps each port's messages through a socket of its own, in order.
import type { PortAddress, PortToken } from '../documentMessages';
import { decodeMessage, encodeMessage } from '../wire';

const silent = new Map<PortToken, MessagePort>();

function connect(port: MessagePort, { token, address }: PortAddress) {
  const socket = new WebSocket(address + token);
  socket.binaryType = 'arraybuffer';
  socket.addEventListener('open', () => port.start());
  socket.addEventListener('message', ({ data }) => port.postMessage(decodeMessage(data)));
  socket.addEventListener('close', () => port.close());
  port.addEventListener('message', ({ data }) => socket.send(encodeMessage(data)));
  port.addEventListener('close', () => socket.close());
}

addEventListener('message', ({ data, ports: [port] }: MessageEvent<Partial<PortAddress>>) => {
  const { token = '', address } = data;
  const held = port ?? silent.get(token);
  silent.delete(token);
  if (!held) return;
  if (address === undefined) silent.set(token, held);
  else connect(held, { token, address });
});
