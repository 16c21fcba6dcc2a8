import { expect, test } from 'vitest';
import {
  armProfileHandoffGate,
  consumeProfileHandoffWarmupPaint,
  PROFILE_HANDOFF_TARGET_RENDER_REQUEST_REASON as FOR_CONFIG,
} from './profileHandoffGate';
import { createSinkDeliveryState } from './sinkDeliveryState';

test.each([
  ['frames of the new profile', [FOR_CONFIG, FOR_CONFIG, FOR_CONFIG], ['held', 'held', 'free']],
  ['frames without a reason', [null, null, null], ['held', 'held', 'free']],
  [
    'frames made for something else',
    ['camera', 'camera', 'camera', 'camera'],
    ['held', 'held', 'fallback', 'free'],
  ],
  ['both, mixed', ['camera', FOR_CONFIG, 'camera', 'camera'], ['held', 'held', 'fallback', 'free']],
])('after a change of profile, %s', (_name, reasons, expected) => {
  const sink = { ...createSinkDeliveryState(), sessionId: 'stage:1', renderCount: 10 };
  armProfileHandoffGate(sink);
  const seen = reasons.map((renderRequestReason, index) => {
    const decision = consumeProfileHandoffWarmupPaint(sink, { renderCount: 11 + index, renderRequestReason });
    if (decision?.fallbackPublish) return 'fallback';
    return decision?.shouldSuppress ? 'held' : 'free';
  });
  expect(seen).toEqual(expected);
  expect(sink.profileHandoffGate).toBeNull();
});

test('older frames pass, and another stage session ends the hand-off', () => {
  const sink = { ...createSinkDeliveryState(), sessionId: 'stage:1', renderCount: 10 };
  const gate = armProfileHandoffGate(sink);
  expect(consumeProfileHandoffWarmupPaint(sink, { renderCount: 10, renderRequestReason: null })).toBeNull();
  expect(sink.profileHandoffGate).toBe(gate);
  sink.sessionId = 'stage:2';
  expect(consumeProfileHandoffWarmupPaint(sink, { renderCount: 11, renderRequestReason: null })).toBeNull();
  expect(sink.profileHandoffGate).toBeNull();
});
