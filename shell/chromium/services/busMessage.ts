// Messages of D-Bus, the line on which Linux desktops answer: as much of them as calls with texts and numbers need.
// They are little-endian here, and every value starts on a multiple of its own size.

export type BusValue = string | number | boolean;

/** A text, an unsigned number, or a list of texts. */
type BusArgument = string | number | readonly string[];

/** One operation of a program on the bus. */
export interface BusCall {
  readonly destination: string;
  readonly path: string;
  readonly interface: string;
  readonly member: string;
  readonly args?: readonly BusArgument[];
}

interface BusMessage {
  readonly type: 'call' | 'reply' | 'error' | 'signal';
  readonly interface?: string;
  readonly member?: string;
  readonly errorName?: string;
  /** The call that this answers. */
  readonly replyTo?: number;
  readonly values: readonly BusValue[];
  /** Bytes that it took. */
  readonly size: number;
}

const TYPES = [undefined, 'call', 'reply', 'error', 'signal'] as const;
/** Names the values of a message; travels as a field itself. */
const SIGNATURE = 8;

const aligned = (offset: number, size: number) => Math.ceil(offset / size) * size;

const numberBytes = (value: number) => {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32LE(value);
  return bytes;
};
const textBytes = (text: string) =>
  Buffer.concat([numberBytes(Buffer.byteLength(text)), Buffer.from(`${text}\0`)]);
const signatureBytes = (text: string) => Buffer.from(`${String.fromCharCode(text.length)}${text}\0`);

/** Joins parts, each on a multiple of the given size. */
const join = (size: number, parts: readonly Buffer[]) =>
  parts.reduce(
    (bytes, part) => Buffer.concat([bytes, Buffer.alloc(aligned(bytes.length, size) - bytes.length), part]),
    Buffer.alloc(0),
  );

function encodeArgument(arg: BusArgument): { readonly type: string; readonly bytes: Buffer } {
  if (typeof arg === 'number') return { type: 'u', bytes: numberBytes(arg) };
  if (typeof arg === 'string') return { type: 's', bytes: textBytes(arg) };
  const texts = join(4, arg.map(textBytes));
  return { type: 'as', bytes: Buffer.concat([numberBytes(texts.length), texts]) };
}

export function encodeBusCall(serial: number, { args = [], ...call }: BusCall): Buffer {
  const encoded = args.map(encodeArgument);
  const body = join(
    4,
    encoded.map(({ bytes }) => bytes),
  );
  const field = (code: number, type: string, value: Buffer) =>
    join(4, [Buffer.concat([Buffer.from([code]), signatureBytes(type)]), value]);
  const fields = join(8, [
    field(1, 'o', textBytes(call.path)),
    field(2, 's', textBytes(call.interface)),
    field(3, 's', textBytes(call.member)),
    field(6, 's', textBytes(call.destination)),
    Buffer.concat([
      Buffer.from([SIGNATURE]),
      signatureBytes('g'),
      signatureBytes(encoded.map(({ type }) => type).join('')),
    ]),
  ]);
  const start = [Buffer.from('l\x01\0\x01', 'latin1'), numberBytes(body.length), numberBytes(serial)];
  return join(8, [Buffer.concat([...start, numberBytes(fields.length), fields]), body]);
}

/** The first message in the bytes, or null while it isn't whole. */
export function decodeBusMessage(bytes: Buffer): BusMessage | null {
  if (bytes.length < 16) return null;
  const fieldsEnd = 16 + bytes.readUInt32LE(12);
  const bodyStart = aligned(fieldsEnd, 8);
  const size = bodyStart + bytes.readUInt32LE(4);
  if (bytes.length < size) return null;

  let at = 16;
  const readText = (length: number) => {
    at += length + 1;
    return bytes.toString('utf8', at - length - 1, at - 1);
  };
  const read = (type: string): BusValue => {
    if (type === 'g') return readText(bytes[at++]!);
    at = aligned(at, 4) + 4;
    const number = bytes.readUInt32LE(at - 4);
    if (type === 'u') return number;
    return type === 'b' ? number !== 0 : readText(number);
  };
  const fields = new Map<number, BusValue>();
  while (at < fieldsEnd) {
    at = aligned(at, 8) + 1;
    fields.set(bytes[at - 1]!, read(read('g') as string));
  }
  at = bodyStart;
  const signature = String(fields.get(SIGNATURE) ?? '');
  // Signals of other kinds may carry lists and records, which nobody here reads.
  const values = /^[sogub]*$/.test(signature) ? [...signature].map(read) : [];
  return {
    type: TYPES[bytes[1]!] ?? 'signal',
    interface: fields.get(2) as string | undefined,
    member: fields.get(3) as string | undefined,
    errorName: fields.get(4) as string | undefined,
    replyTo: fields.get(5) as number | undefined,
    values,
    size,
  };
}
