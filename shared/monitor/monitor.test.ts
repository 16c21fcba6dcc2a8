/*
 * Checks the rules that records about program pictures must pass before they are used: 64-bit
 * numbers as text, program frames, leases, deliveries and failure reports, then the fitted size of
 * a view and the ageing of a phase. The cases build on each other: the lease wraps the program,
 * and the delivery adds an epoch to the lease. Tests change copies of these records, so one case
 * can't affect another.
 */
import { expect, test } from 'vitest';
import {
  imageLeaseKey,
  MAX_PROGRAM_FRAME_SIZE,
  type MonitorPhase,
  type MonitorTimes,
  normalizeImageBinding,
  normalizeImageLease,
  normalizeMonitorDelivery,
  normalizeMonitorFailure,
  normalizeProgramFrame,
  normalizeUint64,
  resolveMonitorHealth,
  resolveMonitorSize,
} from '#shared';

/**
 * A valid frame at its simplest: `captureTimeNs` may be "0", and `provenance` is an explicit null.
 */
const program = {
  version: 1,
  sessionId: 'show_1-a',
  producerEpoch: '1',
  resourceEpoch: '2',
  frameSequence: '3',
  width: 1920,
  height: 1080,
  format: 'bgra8unorm',
  primaries: 'srgb',
  transfer: 'srgb',
  alpha: 'opaque',
  origin: 'top-left',
  captureTimeNs: '0',
  provenance: null,
};
/**
 * A quarter of the program on each side, so its shape matches exactly: 480 × 1080 equals 270 ×
 * 1920.
 */
const lease = { program, imageEpoch: '4', consumerEpoch: '5', leaseId: '6', width: 480, height: 270 };
const delivery = { ...lease, deliveryEpoch: '7' };

// The largest value is 2^64 − 1. One more still has 20 digits and falls only to the comparison as
// a BigInt, while 21 digits already fail the pattern.
test.each([
  ['0', true, false],
  ['1', true, true],
  ['18446744073709551615', true, true],
  ['18446744073709551616', false, false],
  ['100000000000000000000', false, false],
  ['007', false, false],
  ['+1', false, false],
  [' 1', false, false],
  ['1\n', false, false],
  ['1.0', false, false],
  [1, false, false],
])('%j counts as a 64-bit number: %s, as one from 1 up: %s', (value, any, positive) => {
  expect(normalizeUint64(value)).toBe(any ? value : null);
  expect(normalizeUint64(value, true)).toBe(positive ? value : null);
});

test.each([
  ['as it should be', {}, true],
  ['at the limit', { width: 8192 }, true],
  [
    'with its origin',
    { provenance: { renderSequence: '1', sourceGeneration: '1', sourceSampleEnd: '0' } },
    true,
  ],
  ['without saying of what moment it is', { provenance: undefined }, false],
  ['of a moment without numbers', { provenance: {} }, false],
  ['too wide', { width: 8193 }, false],
  ['of half a pixel', { height: 0.5 }, false],
  ['with another order of bytes', { format: 'rgba8unorm' }, false],
  ['upside down', { origin: 'bottom-left' }, false],
  ['of a session with too long a name', { sessionId: 'a'.repeat(129) }, false],
  ['of a session named with a full stop', { sessionId: 'a.b' }, false],
  ['that comes before the first', { frameSequence: '0' }, false],
])('a program frame %s', (_, change, accepted) => {
  const value = { ...program, ...change };
  // The extra field must be gone from the result, since the frame is rebuilt from known fields.
  const normal = normalizeProgramFrame({ ...value, more: 1 }, MAX_PROGRAM_FRAME_SIZE);
  expect(normal).toEqual(accepted ? value : null);
});

test('a picture keeps the shape of its program, and is never larger', () => {
  const sized = (width: number, height: number) =>
    normalizeImageLease({ ...lease, width, height }, MAX_PROGRAM_FRAME_SIZE) !== null;
  // Rounding is allowed for: 1000 × 1080 and 562 × 1920 differ by 960, within the program's longer
  // side of 1920. With a height of 600 they differ by 72000. The last size has the right shape but
  // exceeds the program.
  expect([sized(1920, 1080), sized(1000, 562), sized(1000, 600), sized(3840, 2160)]).toEqual([
    true,
    true,
    false,
    false,
  ]);
  // The picture itself would fit these limits; its program, 1920 × 1080, doesn't.
  expect(normalizeImageLease(lease, { width: 1280, height: 720 })).toBeNull();
  expect(imageLeaseKey(lease)).toBe('show_1-a|1|2|4|5|6');
  expect(imageLeaseKey({ ...lease, leaseId: '0' })).toBeNull();
});

test('a failure names one delivery, and one picture when its reading is in doubt', () => {
  const identity = { consumerEpoch: '5', deliveryEpoch: '7' };
  const report = { lease: delivery, unconfirmed: true, error: 'lost' };
  // The report carries no epochs of its own, so they are taken from its lease.
  expect(normalizeMonitorFailure(report)).toEqual({ ...report, ...identity });
  expect(normalizeMonitorFailure({ ...identity, error: 'lost' })).toEqual({
    ...identity,
    lease: null,
    unconfirmed: false,
    error: 'lost',
  });
  // In order: doubt without a picture, an epoch that contradicts the lease, a broken lease that
  // must not pass for none, no error text, no identity, and no record.
  for (const wrong of [
    { ...identity, unconfirmed: true, error: 'lost' },
    { ...report, consumerEpoch: '6' },
    { ...report, lease: { ...delivery, width: 0 }, ...identity },
    { ...report, error: undefined },
    { error: 'lost' },
    null,
  ])
    expect(normalizeMonitorFailure(wrong)).toBeNull();
  expect(normalizeMonitorDelivery({ ...delivery, deliveryEpoch: '0' })).toBeNull();
  expect(normalizeImageBinding({ ...identity, sessionId: 'a', producerEpoch: '1' })).toBeNull();
});

// For 1000 × 1000 the width decides: the height of 562.5 is rounded down. In a view of one pixel
// the height falls to 0, hence null.
test.each([
  [3840, 2160, { width: 1920, height: 1080 }],
  [1000, 1000, { width: 1000, height: 562 }],
  [1, 1, null],
  [Number.NaN, 100, null],
])('a view of %s × %s shows the program as %j', (width, height, size) => {
  expect(resolveMonitorSize(program, { width, height })).toEqual(size);
});

// Both limits belong to the worse phase: at 250 ms a picture is stale, at 1000 ms lost. A time
// ahead of `now` gives a negative age and counts as fresh.
test.each<[MonitorPhase, Omit<MonitorTimes, 'now'>, MonitorPhase]>([
  ['presenting', { completedAt: 10_000 - 249 }, 'presenting'],
  ['presenting', { completedAt: 10_000 - 250 }, 'stale'],
  ['presenting', { completedAt: 10_000 - 1000 }, 'unavailable'],
  ['presenting', { completedAt: 20_000 }, 'presenting'],
  ['waiting', { firstReceivedAt: 10_000 }, 'waiting'],
  ['waiting', { activatedAt: 10_000 - 4999 }, 'waiting'],
  ['waiting', { activatedAt: 10_000 - 5000 }, 'unavailable'],
  ['hidden', { completedAt: 0 }, 'hidden'],
])('"%s" with %j has become "%s"', (phase, times, health) => {
  expect(resolveMonitorHealth({ phase, now: 10_000, ...times })).toBe(health);
});
