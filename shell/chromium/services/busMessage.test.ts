import { expect, test } from 'vitest';
import { decodeBusMessage, encodeBusCall } from './busMessage';

/** As a running bus has sent them. */
const REPLY_TO_HELLO =
  'bAIBAQkAAAABAAAAPQAAAAYBcwAEAAAAOjEuNQAAAAAFAXUAAQAAAAgBZwABcwAABwFzABQAAABvcmcuZnJlZWRlc2t0b3AuREJ1cwAAAAAEAAAAOjEuNQA=';
const BEFORE_SLEEP =
  'bAQBAQQAAAACAAAAdQAAAAEBbwAXAAAAL29yZy9mcmVlZGVza3RvcC9sb2dpbjEAAgFzAB4AAABvcmcuZnJlZWRlc2t0b3AubG9naW4xLk1hbmFnZXIAAAMBcwAPAAAAUHJlcGFyZUZvclNsZWVwAAgBZwABYgAABwFzAAQAAAA6MS42AAAAAAEAAAA=';

test('messages of a running bus are understood, whole ones only', () => {
  const reply = Buffer.from(REPLY_TO_HELLO, 'base64');
  const signal = Buffer.from(BEFORE_SLEEP, 'base64');
  expect(decodeBusMessage(Buffer.concat([reply, signal]))).toMatchObject({
    type: 'reply',
    replyTo: 1,
    values: [':1.5'],
    size: reply.length,
  });
  expect(decodeBusMessage(signal)).toMatchObject({
    type: 'signal',
    interface: 'org.freedesktop.login1.Manager',
    member: 'PrepareForSleep',
    values: [true],
  });
  expect(decodeBusMessage(signal.subarray(0, -1))).toBeNull();
});

test('calls keep their texts and numbers, wherever they have to start', () => {
  const args = ['Tessel', 4_000_000_000, 'Ünder way', 7] as const;
  const call = { destination: 'org.example', path: '/a', interface: 'org.example.B', member: 'Call', args };
  const bytes = encodeBusCall(3, call);
  expect(decodeBusMessage(bytes)).toMatchObject({
    type: 'call',
    member: 'Call',
    values: args,
    size: bytes.length,
  });
});
