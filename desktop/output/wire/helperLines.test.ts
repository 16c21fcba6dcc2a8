/*
 * Checks the line format from both ends: what the serializer writes must come back equal through
 * the parser, and damaged lines must give null rather than an exception. The last test feeds a
 * mixed stream to the line reader in pieces of several sizes.
 */
import { expect, test } from 'vitest';
import type { OutputHelperMessage } from '#shared';
import {
  createHelperLineReader,
  OUTPUT_HELPER_STDIO_PREFIX as PREFIX,
  parseOutputHelperStdioLine,
  serializeOutputHelperStdioMessage,
} from './helperLines';

const sourceMessage = (message: unknown) => ({ type: 'output-helper:source-message', message }) as const;

test('typed arrays arrive as what they were, with exactly the elements they show', () => {
  // The window covers elements 2 and 3 of a larger buffer, so the serializer has to respect the
  // view's offset and length. Sending the whole buffer would bring back eight elements.
  const shared = new Float32Array([0, 0, 1.5, -2, 0, 0, 0, 0]);
  const message = sourceMessage({
    window: shared.subarray(2, 4),
    bytes: Buffer.from([7, 8, 9]),
    wide: [new Float64Array([Math.PI]), new Uint16Array([65535]), new Int8Array()],
    plain: { text: 'Größe\n', none: null },
  });
  expect(parseOutputHelperStdioLine(serializeOutputHelperStdioMessage(message))).toEqual(
    sourceMessage({
      window: new Float32Array([1.5, -2]),
      bytes: new Uint8Array([7, 8, 9]),
      wide: [new Float64Array([Math.PI]), new Uint16Array([65535]), new Int8Array()],
      plain: { text: 'Größe\n', none: null },
    }),
  );
});

/**
 * Writes the marker by hand, because the serializer itself can't produce the broken payloads
 * needed below.
 */
const typed = (kind: string, bytes: unknown) =>
  `${PREFIX}{"message":{"__tesselOutputHelperTypedArray":"${kind}","bytes":${JSON.stringify(bytes)}}}`;

// The Base64 cases fail at different checks: `AAA*` has a full length but decodes to 2 bytes
// instead of 3, `AAA` isn't a multiple of four characters, and `AAAA` gives 3 bytes where 16-bit
// elements need an even number.
test.each([
  ['other output', 'Server listening'],
  ['half a message', `${PREFIX}{"type":`],
  ['bytes that are no text', typed('Uint8Array', 5)],
  ['bytes that are no Base64', typed('Uint8Array', 'AAA*')],
  ['bytes without their padding', typed('Uint8Array', 'AAA')],
  ['half an element', typed('Uint16Array', 'AAAA')],
])('%s is no message', (_, line) => {
  expect(parseOutputHelperStdioLine(line)).toBeNull();
});

test('a record that only looks like a typed array stays a record', () => {
  expect(parseOutputHelperStdioLine(typed('BigInt64Array', 'AAAA'))).toEqual({
    message: { __tesselOutputHelperTypedArray: 'BigInt64Array', bytes: 'AAAA' },
  });
});

test('messages come out whole and in order, wherever the stream was cut', () => {
  const messages = [1, 2, 3].map((step) => sourceMessage({ step, name: 'Mikrofon für Bühne' }));
  const stream = `noise\n${messages.map(serializeOutputHelperStdioMessage).join('more noise\r\n')}`;
  // Pieces of 1 and 7 characters are shorter than the prefix, so even that arrives in parts.
  for (const length of [1, 7, stream.length]) {
    const heard: OutputHelperMessage[] = [];
    const read = createHelperLineReader((message) => heard.push(message));
    for (let at = 0; at < stream.length; at += length) read(stream.slice(at, at + length));
    expect(heard).toEqual(messages);
  }
});
