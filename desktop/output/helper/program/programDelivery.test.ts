import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createCanonicalAuthoritativeStatus } from '#shared';
import { createProgramDeliveryRuntime, type ProgramOutputKind } from './programDelivery';

interface Live {
  phase?: string;
  settled?: boolean;
  desiredActive?: boolean;
  applied?: number;
  sessionId?: string;
  renderCount?: number;
}

function createShow() {
  const generations: Record<ProgramOutputKind, number | null> = { transport: 1, 'direct-display': 0 };
  const configured: Record<ProgramOutputKind, boolean> = { transport: true, 'direct-display': true };
  const onDeliveryAccepted = vi.fn();
  const onDeliveryTimeout = vi.fn();
  const delivery = createProgramDeliveryRuntime({
    getOutputGeneration: (kind) => generations[kind],
    isOutputConfigured: (kind) => configured[kind],
    resolveTimeoutBudgetMs: () => 5000,
    onDeliveryAccepted,
    onDeliveryTimeout,
  });
  return {
    delivery,
    generations,
    configured,
    onDeliveryAccepted,
    onDeliveryTimeout,
    stage(requestId: number, live: Live = {}) {
      const { phase = 'starting', settled = phase === 'live', desiredActive = true, applied = 0 } = live;
      const sessionId = live.sessionId ?? 'stage:1';
      const renderCount = live.renderCount ?? 10;
      return delivery.sync({
        authoritativeStatus: createCanonicalAuthoritativeStatus({
          sinkSessionId: sessionId,
          canonicalLive: { requestId, desiredActive, phase, settled },
          appliedRequestIds: { liveInputToggle: applied },
        }),
        sessionId,
        programOutputConfigured: configured.transport || configured['direct-display'],
        sourceBootstrapped: true,
        renderCount,
        latestSeenRenderCount: renderCount,
      });
    },
    frame: (renderCount: number, outputKind: ProgramOutputKind = 'transport') =>
      delivery.createToken({ outputKind, frameSequence: null, renderCount }),
  };
}

let show: ReturnType<typeof createShow>;
beforeEach(() => {
  vi.useFakeTimers();
  show = createShow();
});
afterEach(() => {
  vi.useRealTimers();
});

test('a show is live once a frame drawn after the stage was live has reached an output', () => {
  const { delivery } = show;
  expect(show.stage(8, { applied: 8 })).toMatchObject({ pending: true, stageAck: 'accepted' });
  const early = show.frame(9);
  const newer = show.frame(12, 'direct-display');
  expect([delivery.noteDeliveredFrame(early), delivery.noteDeliveredFrame(newer)]).toEqual([true, true]);
  expect(delivery.isPending()).toBe(true);

  // What was delivered before counts as soon as the stage says from which frame on it was live.
  expect(show.stage(8, { phase: 'live' })).toMatchObject({
    pending: false,
    semanticReadyRenderCount: 10,
    acceptedOutputKind: 'direct-display',
    lastDeliveredRenderCountByOutput: { transport: 9, 'direct-display': 12 },
  });
  expect(show.onDeliveryAccepted).toHaveBeenCalledExactlyOnceWith(newer);
  expect(show.stage(8, { phase: 'live' }).pending).toBe(false);
  expect(show.stage(7, { phase: 'live' }).requestId).toBe(8);
  expect(show.stage(9)).toMatchObject({ pending: true, acceptedOutputKind: null });
});

test('a frame proves nothing once its output, its request or its stage session is another', () => {
  const { delivery } = show;
  show.stage(8, { phase: 'live' });
  const forOldServer = show.frame(11);
  const forOldRequest = show.frame(11, 'direct-display');
  show.generations.transport = 2;
  expect(delivery.noteDeliveredFrame(forOldServer)).toBe(false);
  show.stage(9, { phase: 'live' });
  expect(delivery.canCompleteWithToken(forOldRequest)).toBe(false);
  expect(delivery.noteDeliveredFrame(forOldRequest)).toBe(false);
  const forOldSession = show.frame(11);
  expect(show.stage(9, { phase: 'live', sessionId: 'stage:2' }).deliveryGeneration).toBe(2);
  expect(delivery.noteDeliveredFrame(forOldSession)).toBe(false);
  const forNoOutput = show.frame(11);
  show.configured.transport = false;
  expect(delivery.noteDeliveredFrame(forNoOutput)).toBe(false);
  expect(delivery.getStatus()).toMatchObject({ pending: true, staleCompletionCount: 4 });

  show.generations['direct-display'] = null;
  expect([show.frame(12), show.frame(12, 'direct-display')]).toEqual([null, null]);
});

test('a show that reaches nobody in time says so once, until the next request', () => {
  const { delivery } = show;
  show.stage(8);
  expect(delivery.scheduleWatchdog()).toBe(false);
  show.stage(8, { phase: 'live' });
  expect([delivery.scheduleWatchdog('rendered active'), delivery.scheduleWatchdog('later')]).toEqual([
    true,
    false,
  ]);
  vi.advanceTimersByTime(4999);
  expect(delivery.getStatus()).toMatchObject({ timeoutArmed: true, timeoutReason: 'rendered active' });
  vi.advanceTimersByTime(1);
  expect(show.onDeliveryTimeout).toHaveBeenCalledExactlyOnceWith({
    authoritativeSessionId: 'stage:1',
    deliveryGeneration: 1,
    requestId: 8,
    timeoutBudgetMs: 5000,
    reason: 'rendered active',
  });
  expect(show.stage(8, { phase: 'live' })).toMatchObject({
    pending: false,
    error: 'program-delivery-timeout',
    timeoutArmed: false,
  });
  expect(show.stage(9, { phase: 'live' })).toMatchObject({ pending: true, error: null });
  delivery.scheduleWatchdog();
  delivery.noteDeliveredFrame(show.frame(10));
  vi.runAllTimers();
  expect(show.onDeliveryTimeout).toHaveBeenCalledOnce();
});

test('nothing is awaited without an output, or when the stage was not asked to be live', () => {
  for (const [requestId, live] of [
    [0, {}],
    [3, { desiredActive: false }],
    [3, { phase: 'stopping' }],
  ] as const) {
    expect(show.stage(requestId, live)).toMatchObject({ transitionKind: 'none', pending: false });
  }
  show.configured.transport = show.configured['direct-display'] = false;
  expect(show.stage(3)).toMatchObject({ transitionKind: 'none', visualDeliveryArmed: false });
});
