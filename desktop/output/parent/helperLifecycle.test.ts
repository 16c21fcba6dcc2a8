/*
 * Tests the lifecycle at two levels. The table folds lists of events through the pure reducer,
 * starting from the idle state, and looks at where they end. The last test drives the runtime
 * around it, which adds the shared promise of a start and has to settle it whichever way that
 * start ends.
 */
import type { ChildProcess } from 'node:child_process';
import { expect, test } from 'vitest';
import {
  createHelperLifecycleRuntime,
  type HelperLifecycleEvent,
  IDLE_HELPER_LIFECYCLE,
  reduceHelperLifecycle,
} from './helperLifecycle';

const wanted: HelperLifecycleEvent = { type: 'wanted', wanted: true };
const unwanted: HelperLifecycleEvent = { type: 'wanted', wanted: false };
const start: HelperLifecycleEvent = { type: 'start', recovery: false };
const exited: HelperLifecycleEvent = { type: 'exited', reason: 'gone' };
/**
 * Ends in phase "running" with generation 1, so a row that expects generation 2 proves a second
 * start.
 */
const running: HelperLifecycleEvent[] = [wanted, start, { type: 'ready' }, { type: 'configured' }];

// Each row lists the events and only those fields of the final state that matter to it; the others
// go unchecked.
test.each<[string, HelperLifecycleEvent[], object]>([
  ['comes to run', running, { phase: 'running', desired: true, generation: 1 }],
  [
    'dies while wanted',
    [...running, { type: 'bootstrapped', bootstrapped: true }, exited],
    { phase: 'failed', failureReason: 'gone', configReplayPending: true, sourceBootstrapped: false },
  ],
  [
    'comes back',
    [...running, exited, { type: 'recovery-due' }, { type: 'start', recovery: true }],
    { phase: 'recovering', generation: 2, configReplayPending: true },
  ],
  ['dies unwanted', [...running, unwanted, exited], { phase: 'idle', failureReason: null }],
  ['can not be started', [start, { type: 'start-failed', reason: 'no' }], { phase: 'idle' }],
  ['is not started twice', [...running, start], { phase: 'running', generation: 1 }],
  [
    'restarts',
    [...running, { type: 'restart' }, exited, start],
    { phase: 'starting', desired: true, generation: 2, configReplayPending: true },
  ],
  [
    'is not ended by the shutdown of an older one',
    [...running, { type: 'shutdown' }, exited, wanted, start, { type: 'shutdown-complete', generation: 1 }],
    { phase: 'starting', generation: 2 },
  ],
  [
    'is not started while it ends for good',
    [...running, { type: 'shutdown' }, start],
    { phase: 'stopping', generation: 1 },
  ],
  [
    'knows no show before it is ready',
    [wanted, start, { type: 'bootstrapped', bootstrapped: true }],
    { sourceBootstrapped: false },
  ],
  ['stays disposed', [{ type: 'disposed' }, wanted, start], { phase: 'disposed', desired: false }],
])('a helper %s', (_, events, end) => {
  expect(events.reduce(reduceHelperLifecycle, IDLE_HELPER_LIFECYCLE)).toMatchObject(end);
});

test('everybody waits for the same start, and hears why it came to nothing', async () => {
  const lifecycle = createHelperLifecycleRuntime();
  lifecycle.setDesired(true);
  const first = lifecycle.beginStart();
  expect(lifecycle.beginStart()).toBe(first);
  const child = {} as ChildProcess;
  expect(lifecycle.resolveReady(child)).toBe(true);
  expect(lifecycle.resolveReady(child)).toBe(false);
  expect(await first).toBe(child);
  // The helper is ready now, so the reducer refuses another start and there is no promise left to
  // share.
  expect(lifecycle.beginStart()).toBeNull();

  // Disposal has to come last, because no event leads out of that phase.
  for (const [end, reason] of [
    [() => lifecycle.noteChildExit('Killed.'), 'Killed.'],
    [() => lifecycle.noteSpawnFailure('Missing.'), 'Missing.'],
    [() => lifecycle.beginRestart(), 'Output helper session is restarting.'],
    [() => lifecycle.beginShutdown(), 'Output helper runtime no longer needed.'],
    [() => lifecycle.dispose(), 'Output helper proxy disposed.'],
  ] as const) {
    // Brings the runtime back to where a start is allowed. Completing the shutdown turns
    // "stopping" into "idle" after the restart and shutdown rounds; the exit below is needed only
    // in the first round, where the helper is still ready.
    lifecycle.completeShutdown(lifecycle.getSnapshot().generation);
    if (lifecycle.canSend()) lifecycle.noteChildExit('Over.');
    lifecycle.setDesired(true);
    // The expectation is attached before the start is ended, so the rejection already has a
    // handler when it comes.
    const lost = expect(lifecycle.beginStart()).rejects.toThrow(reason);
    end();
    await lost;
  }
});
