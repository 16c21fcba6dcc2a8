import { readFile } from 'node:fs/promises';
import { connect } from 'node:net';
import { homedir } from 'node:os';
import { join } from 'node:path';

/** It has let this program in; inputs have come or gone; or a program has been given another one to hear. */
export type SoundServerNews =
  | { readonly kind: 'welcome' | 'inputs-changed' }
  | { readonly kind: 'input-replaced'; readonly processId: number };

// PulseAudio's language, which PipeWire speaks as well: as much of it as tells what every program hears. A message is
// its length, four numbers that matter to streams alone, and its values, each with a letter for its type.
const REPLY = 2;
const AUTHENTICATE = 8;
const INTRODUCE = 9;
const DESCRIBE_STREAMS = 32;
const SUBSCRIBE = 35;
const NEWS = 66;
const HEAD_BYTES = 20;
const MAX_MESSAGE_BYTES = 2 ** 24;
const SECRET_BYTES = 256;
/** The first one in which programs introduce themselves by their properties; there is no reason to know more. */
const VERSION = 13;

/** What news are of, and what has happened to it. */
const INPUT = 1;
const STREAM = 3;
const CHANGED = 0x10;

/** The input of a stream that has none yet, or is on its way from one to another. */
const NONE = '\xff\xff\xff\xff';

const number = (value: number) => {
  const bytes = Buffer.from('L0000');
  bytes.writeUInt32BE(value, 1);
  return bytes;
};

/** The server's answer bears the command's number as well. */
function order(command: number, ...values: readonly Buffer[]): Buffer {
  const body = Buffer.concat([number(command), number(command), ...values]);
  const head = Buffer.alloc(HEAD_BYTES);
  head.writeUInt32BE(body.length);
  head.writeUInt32BE(0xffffffff, 4);
  return Buffer.concat([head, body]);
}

const ASK_FOR_STREAMS = order(DESCRIBE_STREAMS);
const greet = (secret: Buffer) =>
  Buffer.concat([
    order(AUTHENTICATE, number(VERSION), Buffer.from('x'), number(SECRET_BYTES).subarray(1), secret),
    order(INTRODUCE, Buffer.from('PN')),
    order(SUBSCRIBE, number((1 << INPUT) | (1 << STREAM))),
    ASK_FOR_STREAMS,
  ]);

/** Each begins with its number, its name, and three more numbers, of which the last is its input's. */
function readStreams(values: string) {
  const streams = [...values.matchAll(/L(.{4})(?:t[^\0]*\0|N)L.{4}L.{4}L(.{4})a/gs)];
  return streams.map(({ index, 1: stream, 2: input }, at) => {
    const description = values.slice(index, streams[at + 1]?.index);
    const [, processId] = /application\.process\.id\0L.{4}x.{4}(\d+)/s.exec(description) ?? [];
    return { stream: stream!, input: input!, processId: Number(processId) };
  });
}

/** Where programs keep the server's secret; one without it is only let in where the system says that it belongs there. */
function readSecret({ PULSE_COOKIE }: NodeJS.ProcessEnv): Promise<Buffer> {
  const path = PULSE_COOKIE ?? join(homedir(), '.config/pulse/cookie');
  return readFile(path).catch(() => Buffer.alloc(0));
}

/**
 * Tells what the server says, from the moment in which it has let this program in until it ends or there is none. It keeps
 * no process alive.
 */
export async function followSoundServer(path: string, tell: (news: SoundServerNews) => void): Promise<void> {
  const secret = Buffer.alloc(SECRET_BYTES);
  (await readSecret(process.env)).copy(secret);
  const line = connect(path).unref();
  /** What each stream hears. */
  let inputs = new Map<string, string>();

  function hear(message: Buffer) {
    const [command, answered] = [message.readUInt32BE(1), message.readUInt32BE(6)];
    if (command === NEWS) {
      const news = message.readUInt32BE(11);
      if ((news & 15) === STREAM) line.write(ASK_FOR_STREAMS);
      else if (!(news & CHANGED)) tell({ kind: 'inputs-changed' });
    }
    if (command !== REPLY) return;
    if (answered === AUTHENTICATE) tell({ kind: 'welcome' });
    if (answered !== DESCRIBE_STREAMS) return;
    const former = inputs;
    inputs = new Map();
    for (const { stream, input, processId } of readStreams(message.toString('latin1', 10))) {
      const before = former.get(stream);
      const heard = input === NONE ? before : input;
      if (heard) inputs.set(stream, heard);
      if (before && heard !== before) tell({ kind: 'input-replaced', processId });
    }
  }

  let unread = Buffer.alloc(0);
  function read(bytes: Buffer) {
    unread = Buffer.concat([unread, bytes]);
    while (unread.length >= HEAD_BYTES) {
      const end = HEAD_BYTES + unread.readUInt32BE();
      if (end > MAX_MESSAGE_BYTES) throw new RangeError('No sound server says that much at once.');
      if (unread.length < end) break;
      hear(unread.subarray(HEAD_BYTES, end));
      unread = unread.subarray(end);
    }
  }
  line.on('error', () => {});
  line.on('data', (bytes) => {
    try {
      read(bytes);
    } catch {
      // Something else listens there.
      line.destroy();
    }
  });
  line.write(greet(secret));
  await new Promise((resolve) => line.once('close', resolve));
}
