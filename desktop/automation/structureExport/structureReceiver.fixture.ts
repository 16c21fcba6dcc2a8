import { createHash } from 'node:crypto';
import { createSocket } from 'node:dgram';
import { once } from 'node:events';

// Another program's view of the stream. It shares no code with what sends it, so that both can't be wrong together.

type Value = string | number | Buffer;

function readMessage(datagram: Buffer): { address: string; args: Value[] } {
  let at = 0;
  const text = () => {
    const end = datagram.indexOf(0, at);
    const value = datagram.toString('utf8', at, end);
    at = end + 4 - (end % 4);
    return value;
  };
  const address = text();
  const args = [...text().slice(1)].map((type): Value => {
    if (type === 's') return text();
    const number = datagram.readInt32BE(at);
    at += 4;
    if (type === 'i') return number;
    const blob = datagram.subarray(at, at + number);
    at += Math.ceil(number / 4) * 4;
    return blob;
  });
  return { address, args };
}

/** A payload as the receiver put it together. */
interface ReceivedPayload {
  readonly stream: string;
  readonly numbers: readonly number[];
  readonly metadata: Record<string, Record<string, unknown>>;
  readonly arrays: Readonly<Record<string, readonly number[]>>;
}

function readPayload(bytes: Buffer): Pick<ReceivedPayload, 'metadata' | 'arrays'> {
  if (bytes.toString('latin1', 0, 4) !== 'TSN5') throw new Error('This is no payload.');
  let at = 8 + bytes.readUInt32LE(4);
  const header = JSON.parse(bytes.toString('utf8', 8, at));
  const arrays: Record<string, number[]> = {};
  for (const { name, type, length } of header.arrays) {
    const size = type === 'u16' ? 2 : 8;
    const read = (index: number) =>
      type === 'u16' ? bytes.readUInt16LE(at + index * size) : bytes.readDoubleLE(at + index * size);
    arrays[name] = Array.from({ length }, (_, index) => read(index));
    at += length * size;
  }
  return { metadata: header.metadata, arrays };
}

export async function openStructureReceiver(port = 0) {
  const socket = createSocket('udp4');
  socket.bind(port, '127.0.0.1');
  await once(socket, 'listening');
  /** Everything but the pages, in the order of its arrival. */
  const log: string[] = [];
  const topologies: ReceivedPayload[] = [];
  const states: ReceivedPayload[] = [];
  const counts = { begun: 0, whole: 0 };
  let open: { kind: string; head: Value[]; pages: Buffer[]; digest: string; length: number } | null = null;

  socket.on('message', (datagram) => {
    const { address, args } = readMessage(datagram);
    const [, , , kind = '', step] = address.split('/');
    if (address === '/tessel/hello') log.push(`hello ${args[4]} ${args[3]}`);
    else if (address === '/tessel/v5/clear') log.push(`clear ${args[1]} ${args[2]} ${args[0]}`);
    else if (step === 'begin') {
      const [length, , digest] = args.slice(-3) as [number, number, string];
      open = { kind, head: args.slice(0, -3), pages: [], digest, length };
      if (kind === 'state') counts.begun += 1;
    } else if (step === 'chunk') open?.pages.push(args.at(-1) as Buffer);
    else if (open) {
      const bytes = Buffer.concat(open.pages);
      const isWhole =
        bytes.length === open.length && createHash('sha256').update(bytes).digest('hex') === open.digest;
      const [stream, ...numbers] = open.head as [string, ...number[]];
      if (isWhole) (kind === 'state' ? states : topologies).push({ stream, numbers, ...readPayload(bytes) });
      if (isWhole && kind === 'state') counts.whole += 1;
      log.push(`${kind} ${numbers.join(' ')} ${isWhole ? 'whole' : 'broken'}`);
      open = null;
    }
  });

  return {
    port: socket.address().port,
    log,
    topologies,
    states,
    counts,
    close: () => void socket.close(),
  };
}
