import { createSocket } from 'node:dgram';
import { fromBuffer, type OscArgInput, type OscArgOutputOrArray, toBuffer } from 'osc-min';
import type { OscArgument, OscMessage, OscPacket } from '#shared';
import { readLocalAddress } from './hostAddress';

/** What an OSC port tells whoever opened it. */
export interface OscPortEvents {
  onReady(): void;
  onMessage(message: OscMessage): void;
  /** The system's failures carry its code; a datagram that no message can be made of has none. */
  onError(error: Error & { readonly code?: string }): void;
}

export interface OscPort {
  /** Calls back with null once the system has taken the datagram; a failure may be told after the port has closed. */
  send(packet: OscPacket, address: string, port: number, onSent: (error: unknown) => void): void;
  close(): void;
}

/** Nothing is told before it returns. */
export type OpenOscPort = (address: { host: string; port: number }, events: OscPortEvents) => OscPort;

const TYPE_TAGS: Readonly<Record<string, string>> = {
  float: 'f',
  integer: 'i',
  double: 'd',
  string: 's',
  symbol: 'S',
  true: 'T',
  false: 'F',
  null: 'N',
  bigint: 'h',
};
const TYPE_NAMES: Readonly<Record<string, string>> = { f: 'float', i: 'integer', s: 'string' };

/** An impulse is a message's way of saying that it has nothing to say but its address. */
function readArgs(args: readonly OscArgOutputOrArray[]): OscArgument[] {
  return args
    .filter(({ type }) => type !== 'bang')
    .map(({ type, value }) => ({ type: TYPE_TAGS[type] ?? type, value }));
}

/** A UDP port that speaks OSC. Bundles, which carry messages for later, are left alone. */
export const openOscPort: OpenOscPort = (address, { onReady, onMessage, onError }) => {
  const socket = createSocket('udp4');
  socket.on('listening', onReady);
  socket.on('error', onError);
  socket.on('message', (datagram) => {
    let packet: ReturnType<typeof fromBuffer>;
    try {
      packet = fromBuffer(datagram);
    } catch (error) {
      onError(error as Error);
      return;
    }
    if (packet.oscType === 'message') onMessage({ address: packet.address, args: readArgs(packet.args) });
  });
  socket.bind({ address: readLocalAddress(address.host), port: address.port });

  return {
    send({ address: path, args }, receiver, port, onSent) {
      try {
        const typed = args.map(({ type, value }) => ({ type: TYPE_NAMES[type], value }) as OscArgInput);
        socket.send(toBuffer({ address: path, args: typed }), port, receiver, onSent);
      } catch (error) {
        onSent(error);
      }
    },
    close: () => void socket.close(),
  };
};
