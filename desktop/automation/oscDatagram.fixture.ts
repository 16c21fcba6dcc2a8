import { createSocket } from 'node:dgram';
import { once } from 'node:events';

export type OscWords = [address: string, tags?: string, ...values: (number | string)[]];

const padded = (text: string) => {
  const bytes = Buffer.from(`${text}\0`);
  return Buffer.concat([bytes, Buffer.alloc((4 - (bytes.length % 4)) % 4)]);
};

/** An OSC message as it travels, written without the codec that reads it: `oscDatagram('/volume', 'f', 0.5)`. */
export function oscDatagram(...[address, tags = '', ...rest]: OscWords): Buffer {
  const args = [...tags].map((tag) => {
    if (tag === 's') return padded(String(rest.shift()));
    if (tag !== 'f' && tag !== 'i') return Buffer.alloc(0);
    const bytes = Buffer.alloc(4);
    if (tag === 'f') bytes.writeFloatBE(Number(rest.shift()));
    else bytes.writeInt32BE(Number(rest.shift()));
    return bytes;
  });
  return Buffer.concat([padded(address), padded(`,${tags}`), ...args]);
}

/** Another program on this machine that speaks OSC, at a port of its own. */
export async function openOscPeer() {
  const socket = createSocket('udp4');
  const received: Buffer[] = [];
  socket.on('message', (datagram) => received.push(datagram));
  socket.bind(0, '127.0.0.1');
  await once(socket, 'listening');
  return {
    port: socket.address().port,
    received,
    send: (port: number, datagram: Buffer) =>
      new Promise((resolve) => socket.send(datagram, port, '127.0.0.1', resolve)),
    close: () => socket.close(),
  };
}
