import { STRUCTURE_EXPORT_OSC_SCHEMA, type StructureExportEnvelope } from '#shared';

type OscArgument =
  | { readonly type: 's'; readonly value: string }
  | { readonly type: 'i' | 'f' | 'd'; readonly value: number }
  | { readonly type: 'b'; readonly value: Uint8Array };

/** One OSC message, which travels alone in one datagram. */
export interface StructureMessage {
  readonly address: string;
  readonly args: readonly OscArgument[];
  readonly encodedBytes?: Uint8Array;
}

const { addresses, appName, maxPayloadBytes, pageBytes, schemaVersion, transport } =
  STRUCTURE_EXPORT_OSC_SCHEMA;

const text = (value: unknown): OscArgument => ({ type: 's', value: String(value ?? '') });
export const whole = (value: unknown): OscArgument => ({
  type: 'i',
  value: Math.trunc(Number(value)) || 0,
});

// Addresses, type tags and ids come again with every message.
const OSC_STRING_CACHE_LIMIT = 256;
const oscStringCache = new Map<string, Uint8Array>();

const padded = (length: number) => Math.ceil(length / 4) * 4;

function encodeOscString(value: unknown): Uint8Array {
  const key = String(value ?? '');
  const known = oscStringCache.get(key);
  if (known) return known;
  const letters = Buffer.from(key, 'utf8');
  const bytes = new Uint8Array(padded(letters.length + 1));
  bytes.set(letters);
  if (oscStringCache.size >= OSC_STRING_CACHE_LIMIT) oscStringCache.clear();
  oscStringCache.set(key, bytes);
  return bytes;
}

function encodeArgument({ type, value }: OscArgument): Uint8Array {
  if (type === 's') return encodeOscString(value);
  if (type === 'b') {
    if (!(value instanceof Uint8Array)) throw new TypeError('OSC blob requires bytes');
    const blob = Buffer.alloc(4 + padded(value.length));
    blob.writeUInt32BE(value.length);
    blob.set(value, 4);
    return blob;
  }
  const number = Buffer.alloc(type === 'd' ? 8 : 4);
  if (type === 'i') number.writeInt32BE(value | 0);
  else if (type === 'f') number.writeFloatBE(value);
  else if (type === 'd') number.writeDoubleBE(value);
  else throw new Error(`Unsupported OSC argument type: ${type}`);
  return number;
}

export function encodeOscStructurePacketBytes({ address, args }: StructureMessage): Uint8Array {
  if (!address.startsWith('/')) throw new Error("OSC message address must begin with '/'");
  const tags = `,${args.map(({ type }) => type).join('')}`;
  return Buffer.concat([encodeOscString(address), encodeOscString(tags), ...args.map(encodeArgument)]);
}

export const encodeHelloPacket = (stream: string, updateRateHz: number): StructureMessage => ({
  address: addresses.hello,
  args: [text(appName), whole(schemaVersion), text(transport), text(stream), whole(updateRateHz)],
});

export const encodeClearPacket = (stream: string, revision = 0, lastStateSequence = 0): StructureMessage => ({
  address: addresses.clear,
  args: [text(stream), whole(revision), whole(lastStateSequence)],
});

function isEnvelope({ payload, digest }: StructureExportEnvelope): boolean {
  return (
    payload instanceof Uint8Array &&
    payload.length >= 8 &&
    payload.length <= maxPayloadBytes &&
    /^[0-9a-f]{64}$/.test(digest)
  );
}

/** A payload in pages, between a message that announces it and one that ends it. */
function encodePayloadBatch(
  envelope: StructureExportEnvelope,
  prefix: readonly OscArgument[],
  kind: 'topology' | 'state',
): StructureMessage[] {
  if (!isEnvelope(envelope)) throw new TypeError('Invalid structure export envelope');
  const { payload, digest } = envelope;
  const { begin, chunk, end } = addresses[kind];
  const pages = Math.ceil(payload.length / pageBytes);
  return [
    { address: begin, args: [...prefix, whole(payload.length), whole(pages), text(digest)] },
    ...Array.from({ length: pages }, (_, page): StructureMessage => {
      const value = payload.subarray(page * pageBytes, (page + 1) * pageBytes);
      return { address: chunk, args: [...prefix, whole(page), whole(pages), { type: 'b', value }] };
    }),
    { address: end, args: [...prefix, text(digest)] },
  ];
}

export const encodeTopologyBatch = (envelope: StructureExportEnvelope, stream: string, revision: number) =>
  encodePayloadBatch(envelope, [text(stream), whole(revision)], 'topology');

/** Encoded whole, so that what can't be sent fails before any of it has left. */
export const encodeStateWireBatch = (
  envelope: StructureExportEnvelope,
  stream: string,
  sequence: number,
  revision: number,
): StructureMessage[] =>
  encodePayloadBatch(envelope, [text(stream), whole(sequence), whole(revision)], 'state').map((message) => ({
    ...message,
    encodedBytes: encodeOscStructurePacketBytes(message),
  }));
