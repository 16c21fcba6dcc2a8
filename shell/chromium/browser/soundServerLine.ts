import { once } from 'node:events';
import { connect, type Socket } from 'node:net';

/** What a sound server tells of inputs: some have come or gone, or a program has been given another one to hear. */
export type InputNews =
  { readonly kind: 'inputs-changed' } | { readonly kind: 'input-replaced'; readonly processId: number };

// PulseAudio's language, which PipeWire speaks as well: as much of it as tells what every program hears. A message is
// its length, four numbers that matter to streams alone, and its values, each with a letter for its type.
const REPLY = 2;
const AUTHENTICATE = 8;
const INTRODUCE = 9;
const DESCRIBE_STREAM = 31;
const SUBSCRIBE = 35;
const NEWS = 66;
const HEAD_BYTES = 20;
/** The first one in which programs introduce themselves by their properties; there is no reason to know more. */
const VERSION = 13;

/** What news are of, and what has happened to it. */
const INPUT = 1;
const STREAM = 3;
const CHANGED = 0x10;
const REMOVED = 0x20;

/** The input of a stream that has none yet. */
const NONE = '\xff\xff\xff\xff';

const number = (value: number) => {
  const bytes = Buffer.from('L0000');
  bytes.writeUInt32BE(value, 1);
  return bytes;
};

/** The server's answer bears the given number as well. */
function order(command: number, answer: number, ...values: readonly Buffer[]): Buffer {
  const body = Buffer.concat([number(command), number(answer), ...values]);
  const head = Buffer.alloc(HEAD_BYTES);
  head.writeUInt32BE(body.length);
  head.writeUInt32BE(0xffffffff, 4);
  return Buffer.concat([head, body]);
}

/** The system says whose line it is, so the server needs no secret. */
const GREETING = Buffer.concat([
  order(AUTHENTICATE, 0, number(VERSION), Buffer.from('x\0\0\x01\0'), Buffer.alloc(256)),
  order(INTRODUCE, 0, Buffer.from('PN')),
  order(SUBSCRIBE, 0, number((1 << INPUT) | (1 << STREAM))),
]);

/** A stream is described by its number, its name, three more numbers, of which the last is its input's, and much else. */
function readStream(values: string) {
  const [, stream, input] = /^L(.{4})(?:t[^\0]*\0|N)L.{4}L.{4}L(.{4})/s.exec(values) ?? [];
  const [, processId] = /application\.process\.id\0L.{4}x.{4}(\d+)/s.exec(values) ?? [];
  return stream && input ? { stream, input, processId: Number(processId) } : null;
}

/** Null when no server listens there. The line closes when the server ends, and keeps no process alive. */
export async function openSoundServerLine(
  path: string,
  tell: (news: InputNews) => void,
): Promise<Socket | null> {
  const line = connect(path).unref();
  try {
    await once(line, 'connect');
  } catch {
    return null;
  }
  /** What each stream has begun to hear. */
  const inputs = new Map<string, string>();

  function hear(message: Buffer) {
    const [command, subject] = [message.readUInt32BE(1), message.readUInt32BE(6)];
    const values = message.toString('latin1', 10);
    if (command === NEWS) {
      const kind = message.readUInt32BE(11);
      const stream = message.subarray(15, 20);
      if ((kind & 15) === INPUT && !(kind & CHANGED)) tell({ kind: 'inputs-changed' });
      if ((kind & 15) !== STREAM) return;
      if (kind & REMOVED) inputs.delete(values.slice(6, 10));
      else line.write(order(DESCRIBE_STREAM, 0, stream));
    }
    const heard = command === REPLY && subject === 0 ? readStream(values) : null;
    if (!heard || heard.input === NONE) return;
    const first = inputs.get(heard.stream);
    inputs.set(heard.stream, heard.input);
    if (first !== undefined && first !== heard.input)
      tell({ kind: 'input-replaced', processId: heard.processId });
  }

  let unread = Buffer.alloc(0);
  line.on('error', () => {});
  line.on('data', (bytes) => {
    unread = Buffer.concat([unread, bytes]);
    while (unread.length >= HEAD_BYTES) {
      const end = HEAD_BYTES + unread.readUInt32BE();
      if (unread.length < end) break;
      hear(unread.subarray(HEAD_BYTES, end));
      unread = unread.subarray(end);
    }
  });
  line.write(GREETING);
  return line;
}
