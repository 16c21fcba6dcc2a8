import type { ChildProcess } from 'node:child_process';
import { expect, test } from 'vitest';
import { createDeferred } from '#engine';
import type { MessageFromOutputHelper, MessageToOutputHelper } from '#shared';
import type { HelperChildProcessRuntime } from './helperChildProcess';
import { IDLE_HELPER_LIFECYCLE } from './helperLifecycle';
import { createUpdateWorkSafety } from './updateWorkSafety';

function start() {
  const child = {} as ChildProcess;
  const told: MessageToOutputHelper[] = [];
  const exit = createDeferred<boolean>();
  let canSend = true;
  const safety = createUpdateWorkSafety({
    lifecycle: {
      canSend: () => canSend,
      getSnapshot: () => ({ ...IDLE_HELPER_LIFECYCLE, phase: 'running', desired: true, generation: 3 }),
    },
    childProcess: {
      getChild: () => child,
      notify: (message: MessageToOutputHelper) => told.push(message) > 0,
      shutdown: () => exit.promise,
    } as unknown as HelperChildProcessRuntime,
  });
  const say = (name: 'fact' | 'revoke', fields: object) =>
    safety.handleHelperMessage(
      {
        type: `output-helper:update-work-safety-${name}`,
        helperGeneration: 3,
        controlRevision: 1,
        safetyRevision: 1,
        ...fields,
      } as MessageFromOutputHelper,
      child,
    );
  return {
    safety,
    told,
    say,
    shutdown() {
      canSend = false;
      return { ended: safety.shutdownHelper(), exit: () => exit.resolve(true) };
    },
  };
}

test('only the word of this very moment counts', () => {
  const { safety, say } = start();
  safety.invalidate();
  say('fact', { safe: true, controlRevision: 0 });
  say('fact', { safe: true, helperGeneration: 2 });
  say('fact', { safe: 'yes' });
  expect(safety.getUpdateWorkSafe()).toBe(false);
  say('fact', { safe: true });
  expect(safety.getUpdateWorkSafe()).toBe(true);
  say('fact', { safe: false });
  expect(safety.getUpdateWorkSafe()).toBe(true);
  safety.invalidate();
  say('fact', { safe: true, safetyRevision: 9 });
  expect(safety.getUpdateWorkSafe()).toBe(false);
});

test('overlapping controls keep updates away until the last has ended, however it ends', async () => {
  const { safety, say } = start();
  const [first, second] = [createDeferred(), createDeferred()];
  const controls = [first, second].map((control) => safety.runControl(() => control.promise));
  say('fact', { safe: true, controlRevision: 2 });
  first.resolve();
  await controls[0];
  expect(safety.getUpdateWorkSafe()).toBe(false);
  second.reject(new Error('Refused.'));
  await expect(controls[1]).rejects.toThrow('Refused.');
  expect(safety.getUpdateWorkSafe()).toBe(true);
});

test('a helper gets leave for what it must not be disturbed in, even for its own clean-up', async () => {
  const { safety, told, say, shutdown } = start();
  const leave = { helperGeneration: 3, controlRevision: 1 };
  const acks = () => told.filter(({ type }) => type === 'output-helper:update-work-safety-ack');
  safety.invalidate();
  say('fact', { safe: true });
  say('revoke', { safetyRevision: 2, requestId: 0 });
  expect(safety.getUpdateWorkSafe()).toBe(true);
  say('revoke', { safetyRevision: 2, requestId: 1 });
  expect(safety.getUpdateWorkSafe()).toBe(false);

  const { ended, exit } = shutdown();
  expect(say('fact', { safe: true, safetyRevision: 3 })).toBe(true);
  say('revoke', { safetyRevision: 2, requestId: 2 });
  say('revoke', { safetyRevision: 4, requestId: 2 });
  expect(acks()).toEqual([
    expect.objectContaining({ ...leave, safetyRevision: 2, requestId: 1 }),
    expect.objectContaining({ ...leave, safetyRevision: 4, requestId: 2 }),
  ]);
  exit();
  expect(await ended).toBe(true);
  say('revoke', { safetyRevision: 5, requestId: 3 });
  expect(acks()).toHaveLength(2);
  expect(safety.getUpdateWorkSafe()).toBe(false);
});
