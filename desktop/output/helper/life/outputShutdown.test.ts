/*
 * Checks the order in which the shutdown gate ends the output when closing the configuration
 * fails, and that `runEveryStep` carries on past failures.
 */
import { expect, test, vi } from 'vitest';
import { createOutputShutdownGate, runEveryStep } from './outputShutdown';

test('the output ends once, after what it was still doing, and says so before and after', async () => {
  const steps: string[] = [];
  const closeOutputConfiguration = vi.fn(async () => {
    steps.push('closed');
    throw new Error('Still published.');
  });
  const gate = createOutputShutdownGate({
    closeOutputConfiguration,
    disposeRuntime: async () => void steps.push('disposed'),
    runUnsafeOutputWork: async (work) => work(),
    emitStatusChange: () => steps.push(gate.isDisposed() ? 'told the end' : gate.isDisposing() ? 'told' : ''),
  });
  const ending = gate.dispose();
  expect(gate.dispose()).toBe(ending);
  expect(gate.isShuttingDown()).toBe(true);
  await expect(ending).rejects.toThrow('Still published.');
  // Closing starts inside `dispose` before the gate tells anyone, hence 'closed' before 'told'.
  // The runtime is disposed of although the close was rejected, and the rejection still reaches
  // the caller.
  expect(steps).toEqual(['closed', 'told', 'disposed', 'told the end']);
  expect(closeOutputConfiguration).toHaveBeenCalledOnce();
});

test('no failing step keeps another from being taken', async () => {
  const fail = (text: string) => async () => {
    throw new Error(text);
  };
  const last = vi.fn();
  await expect(runEveryStep([fail('a'), last])).rejects.toThrow('a');
  // A single failure is thrown as it is; two are gathered in the order of their steps.
  await expect(runEveryStep([fail('a'), fail('b'), last])).rejects.toMatchObject({
    message: 'Output cleanup failed.',
    errors: [new Error('a'), new Error('b')],
  });
  expect(last).toHaveBeenCalledTimes(2);
});
