/*
 * Checks that validatePcmInput returns a sound input unchanged and refuses one with a single
 * broken part. Every case starts from the same minimal valid input and replaces some of its
 * fields, so a refusal can be traced to the replaced field. The slot counts for the four supported
 * rates are checked as well.
 */
import { expect, test } from 'vitest';
import { createPcmInputFormat, type PreparedPcmInput, pcmSlotCapacity, validatePcmInput } from '#engine';

/**
 * The change is spread last, so an explicit undefined also overrides a default and takes that
 * operation away.
 */
const input = (change: Partial<Record<keyof PreparedPcmInput, unknown>> = {}) =>
  ({
    format: createPcmInputFormat({ sampleRate: 48000, channelCount: 2 }),
    connection: { recycleMode: 'transfer' },
    prepare: () => {},
    planStart: () => ({ boundary: { type: 'next-callback' } }),
    start: () => {},
    stop: () => {},
    dispose: () => {},
    readProgress: () => ({ livenessTimeMs: 0 }),
    ...change,
  }) as PreparedPcmInput;

const captureLease = { version: 1, leaseId: 'grant' };

// Validation stops at the first failure: operations, format values, frozenness, connection, then
// clock. Each message is matched as a substring.
test.each<[string, Partial<Record<keyof PreparedPcmInput, unknown>>, string]>([
  ['without a start', { start: undefined }, 'Invalid prepared PCM input'],
  ['without a format', { format: undefined }, 'Unsupported PCM input format'],
  ['of one channel', { format: { sampleRate: 48000, channelCount: 1 } }, 'Unsupported PCM input format'],
  ['at 22050 Hz', { format: { sampleRate: 22050, channelCount: 2 } }, 'Unsupported PCM input format'],
  ['whose format may change', { format: { sampleRate: 48000, channelCount: 2 } }, 'must be immutable'],
  ['without a connection', { connection: null }, 'Invalid PCM input connection'],
  [
    'that moves its buffers under a lease',
    { connection: { recycleMode: 'transfer', captureLease } },
    'connection',
  ],
  ['without a clock', { readProgress: () => ({ livenessTimeMs: Number.NaN }) }, 'finite liveness clock'],
])('refuses an input %s', (_case, change, message) => {
  expect(() => validatePcmInput(input(change))).toThrow(message);
});

test('accepts inputs with and without a lease', () => {
  for (const connection of [{ recycleMode: 'credit' }, { recycleMode: 'credit', captureLease }]) {
    const valid = input({ connection });
    expect(validatePcmInput(valid)).toBe(valid);
  }
  // At 48000 Hz, 500 ms is 24000 frames, or 46.875 loans of 512; rounded up to 47, plus the slot
  // being filled, that makes 48.
  expect([44100, 48000, 88200, 96000].map((rate) => pcmSlotCapacity(rate))).toEqual([45, 48, 88, 95]);
});
