import type { ChildProcess } from 'node:child_process';
import { expect, onTestFinished, test, vi } from 'vitest';
import { OUTPUT_HELPER_VERSIONS, type OutputHelperMessage } from '#shared';
import type { HelperChildHandlers, HelperChildProcessRuntime } from './helperChildProcess';
import { createHelperLifecycleRuntime } from './helperLifecycle';
import { createHelperSupervisor } from './helperSupervisor';
import type { UpdateWorkSafety } from './updateWorkSafety';

const ENDS = 6;

test('a helper that has drawn the program is replaced sooner than one that never came so far', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  async function loseMany(hasDrawn: boolean): Promise<number> {
    let child: ChildProcess | null = null;
    let handlers: HelperChildHandlers;
    const lifecycle = createHelperLifecycleRuntime();
    lifecycle.setDesired(true);
    const supervisor = createHelperSupervisor({
      lifecycle,
      childProcess: {
        getChild: () => child,
        spawn(given) {
          handlers = given;
          child = {} as ChildProcess;
          return child;
        },
      } as HelperChildProcessRuntime,
      safety: { invalidate() {}, sendContext() {} } as UpdateWorkSafety,
      recoveryDelayMs: 50,
      hasSource: () => true,
      onMessage() {},
      onReady: async () => {},
      onLost() {},
      publishStatus() {},
    });
    supervisor.startDetached();
    const beganAt = Date.now();
    for (let end = 0; end < ENDS; end++) {
      const lost = child!;
      supervisor.handleReady({ ...OUTPUT_HELPER_VERSIONS } as OutputHelperMessage<'ready'>, lost);
      if (hasDrawn) supervisor.noteProgram();
      child = null;
      handlers!.onExit({
        child: lost,
        exitCode: null,
        signalCode: 'SIGKILL',
        readOutputTail: async () => ({ stdout: '', stderr: '' }),
      });
      // What another test has left running in this process may have set timers, too.
      for (let timers = 0; child === null && timers < 100; timers++) await vi.advanceTimersToNextTimerAsync();
      expect(child).not.toBeNull();
    }
    return Date.now() - beganAt;
  }
  vi.spyOn(console, 'warn').mockReturnValue();
  expect(await loseMany(true)).toBeLessThan(await loseMany(false));
});
