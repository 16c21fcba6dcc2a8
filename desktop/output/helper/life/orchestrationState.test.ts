/*
 * Checks how the output's phase follows from a set of facts, and how the runtime adds its own
 * counters and live request to them. The first test calls the pure resolver alone. The others
 * drive the runtime over fixed facts and read the phase, the safety values that listeners heard
 * and the number of status publications.
 */
import { expect, test, vi } from 'vitest';
import {
  createOutputLifecycleStateRuntime,
  type OrchestrationFacts,
  resolveOrchestrationPhase,
} from './orchestrationState';

const live: OrchestrationFacts = {
  isDisposed: false,
  isDisposing: false,
  pendingConfigurations: 0,
  appliedConfigurations: 1,
  isRecovering: false,
  isGoingLive: false,
  isStageWanted: true,
  isStageBootstrapped: true,
  isSourceLive: true,
};

test('the phase is the most urgent thing that goes on', () => {
  const story: [string, Partial<OrchestrationFacts>][] = [
    ['live', {}],
    ['ready', { isSourceLive: false }],
    ['bootstrapping', { isStageBootstrapped: false }],
    ['ready', { isStageWanted: false }],
    ['idle', { appliedConfigurations: 0 }],
    ['transitioning-live', { isGoingLive: true }],
    ['recovering', { isRecovering: true }],
    ['configuring', { pendingConfigurations: 1 }],
    ['shutting-down', { isDisposing: true }],
    ['disposed', { isDisposed: true }],
  ];
  let facts = live;
  // Changes pile up, so each new fact must outrank those before it: at 'recovering', isGoingLive
  // is still true and appliedConfigurations still 0.
  for (const [phase, change] of story) {
    facts = { ...facts, ...change };
    expect(resolveOrchestrationPhase(facts)).toBe(phase);
  }
});

function setUp() {
  let isActive = false;
  const publishStatus = vi.fn();
  const state = createOutputLifecycleStateRuntime({
    // With no stage wanted, the runtime's own counters decide between idle, configuring and ready.
    readFacts: () => ({ ...live, isStageWanted: false }),
    isProgramOutputActive: () => isActive,
    publishStatus,
  });
  const heard: boolean[] = [];
  state.subscribeUpdateWorkSafe((safe) => heard.push(safe));
  state.emitStatusChange();
  return { state, heard, publishStatus, setActive: (value: boolean) => (isActive = value) };
}

test('an update may come only while nothing is shown or changed, and each change of that is told once', () => {
  const { state, heard, publishStatus, setActive } = setUp();
  expect([state.getOrchestrationPhase(), heard]).toEqual(['idle', [true]]);
  state.beginConfigApply();
  state.beginConfigApply();
  // Two begun and one ended leaves one pending, so the phase holds and listeners hear nothing new.
  state.endConfigApply({ applied: false });
  expect([state.getOrchestrationPhase(), heard]).toEqual(['configuring', [true, false]]);
  state.endConfigApply({ applied: true });
  expect([state.getOrchestrationPhase(), heard]).toEqual(['ready', [true, false, true]]);
  setActive(true);
  state.emitStatusChange();
  expect([state.getUpdateWorkSafe(), heard.at(-1)]).toEqual([false, false]);
  // One from setUp, two begins, two ends and the last emit: status goes out even when safety is
  // unchanged.
  expect(publishStatus).toHaveBeenCalledTimes(6);
});

test('going live ends with the answer to the newest request, or with a failure of it', () => {
  const { state } = setUp();
  const answer = (
    phase: string,
    liveInputToggle: number,
    settled = true,
    desiredActive = true,
    requestId = liveInputToggle,
  ) =>
    state.settleSourceLiveTransition({
      canonicalLive: { phase, settled, desiredActive, requestId },
      appliedRequestIds: { liveInputToggle },
    } as never);
  const isGoingLive = () => state.getOrchestrationPhase() === 'transitioning-live';

  state.beginSourceLiveTransition(7);
  // The higher id stays the target, so 7 is still awaited. Below, 6 is too low whether live or
  // failed, and 7 isn't settled yet.
  state.beginSourceLiveTransition(5);
  for (const [phase, id, settled] of [
    ['live', 6, true],
    ['error', 6, false],
    ['starting', 7, false],
  ] as const) {
    answer(phase, id, settled);
    expect(isGoingLive()).toBe(true);
  }
  // A failure is matched by its own request id, 7, not by the applied id, which is still 6.
  answer('error', 6, true, true, 7);
  expect(isGoingLive()).toBe(false);

  state.beginSourceLiveTransition('7');
  // The string '7' is no valid id and sets the target to infinity. A later 9 can't lower that, so
  // its answer ends nothing.
  state.beginSourceLiveTransition(9);
  answer('live', 9);
  expect(isGoingLive()).toBe(true);
  // A bootstrap replaces the target, and then desiredActive decides instead of an id.
  state.beginSourceLiveTransition(undefined, { bootstrap: true });
  answer('idle', 9, true, false);
  expect(isGoingLive()).toBe(true);
  answer('live', 9);
  expect(isGoingLive()).toBe(false);
});
