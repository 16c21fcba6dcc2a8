import { EventEmitter } from 'node:events';
import { describe, expect, test, vi } from 'vitest';
import type { PowerMonitor } from '#shell';
import { createPowerMonitorRuntime, type ResumableOutput } from './powerMonitorRuntime';

/** A computer that sleeps and wakes, with an output in some phase. */
function sleepingComputer(recoverAfterSystemResume: ResumableOutput['recoverAfterSystemResume'] = vi.fn()) {
  const power = new EventEmitter();
  const output = { phase: 'live' as unknown };
  const onRecoveryError = vi.fn();
  const runtime = createPowerMonitorRuntime({
    powerMonitor: power as unknown as PowerMonitor,
    getOutputController: () => ({
      getOutputStatus() {
        if (output.phase === 'broken') throw new Error('no status');
        return { helperRunning: true, diagnostics: { runtime: { orchestrationPhase: output.phase } } };
      },
      recoverAfterSystemResume,
    }),
    onRecoveryError,
  });
  const sleepIn = (phase: unknown) => {
    output.phase = phase;
    power.emit('suspend');
  };
  return {
    power,
    runtime,
    onRecoveryError,
    recoverAfterSystemResume,
    sleepIn,
    wake: () => power.emit('resume'),
  };
}

describe('after a sleep', () => {
  test.each([
    ['live', 1],
    ['transitioning-live', 1],
    ['recovering', 1],
    ['idle', 0],
    ['ready', 0],
    [undefined, 0],
    ['broken', 0],
  ])('an output that was %s is recovered %d times, however often the computer wakes', (phase, times) => {
    const { sleepIn, wake, recoverAfterSystemResume } = sleepingComputer();
    sleepIn(phase);
    wake();
    wake();
    expect(recoverAfterSystemResume).toHaveBeenCalledTimes(times);
    if (times)
      expect(recoverAfterSystemResume).toHaveBeenCalledWith({
        reason: 'system-resume',
        interruptedOutput: { phase, helperRunning: true, externalHelperSessionRequested: false },
      });
  });

  test('only the last sleep counts, and a failed recovery is reported and doesn’t stop the next', async () => {
    const failure = new Error('helper gone');
    const { sleepIn, wake, recoverAfterSystemResume, onRecoveryError } = sleepingComputer(
      vi.fn(async () => Promise.reject(failure)),
    );
    sleepIn('live');
    sleepIn('idle');
    wake();
    expect(recoverAfterSystemResume).not.toHaveBeenCalled();
    sleepIn('live');
    wake();
    await vi.waitFor(() => expect(onRecoveryError).toHaveBeenCalledWith(failure), { interval: 1 });
    sleepIn('live');
    wake();
    expect(recoverAfterSystemResume).toHaveBeenCalledTimes(2);
  });

  test('nothing happens once it is disposed', () => {
    const { sleepIn, wake, recoverAfterSystemResume, runtime, power } = sleepingComputer();
    sleepIn('live');
    runtime.dispose();
    wake();
    expect(recoverAfterSystemResume).not.toHaveBeenCalled();
    expect(power.eventNames()).toEqual([]);
  });
});
