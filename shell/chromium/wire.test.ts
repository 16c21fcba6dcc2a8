import { expect, test } from 'vitest';
import { decodeMessage, encodeMessage } from './wire';

test.each<[string, unknown]>([
  ['nothing', undefined],
  ['a zero below zero', -0],
  ['zeros of both kinds', { gain: -0, list: [0, -0, { deep: -0 }], text: '-0' }],
  ['samples', new Float32Array([0, -0, 0.5])],
])('%s arrives as it was sent', (_case, value) => {
  expect(decodeMessage(encodeMessage(value))).toStrictEqual(value);
});

test('a record that holds itself still does when it arrives', () => {
  const sent: Record<string, unknown> = { shift: -0 };
  sent.self = sent;
  const received = decodeMessage(encodeMessage(sent)) as typeof sent;
  expect(received.self).toBe(received);
  expect(received.shift).toBe(-0);
});
