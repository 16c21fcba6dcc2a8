/*
 * Runs the monitor against a fake process, a fake input and a set of living process ids, on fake
 * timers. `watch` builds these; each case then takes the parent away in its own manner and counts
 * the reports.
 */
import { EventEmitter } from 'node:events';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createParentProcessMonitor } from './parentProcessMonitor';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

function watch(options: { ppid?: number; connected?: boolean; expected?: number; stdin?: object }) {
  const own = Object.assign(new EventEmitter(), { ppid: options.ppid ?? 50, connected: options.connected });
  // A case that names `stdin` turns on its monitoring as well; otherwise the input is ignored.
  const stdin = Object.assign(new EventEmitter(), options.stdin);
  const alive = new Set([50]);
  const onParentGone = vi.fn();
  const monitor = createParentProcessMonitor({
    expectedParentPid: options.expected,
    stdin,
    monitorStdin: 'stdin' in options,
    processObject: own,
    onParentGone,
    isProcessAlive: (pid) => alive.has(pid),
  });
  // Even a parent that is gone from the start is reported only in a microtask, after the caller
  // has the monitor in hand.
  expect(onParentGone).not.toHaveBeenCalled();
  return { own, stdin, alive, onParentGone, monitor };
}

// In the channel case the parent id is 0, which is no usable parent, so only `connected` can give
// the loss away.
test.each([
  ['its process is dead', {}, ({ alive }) => alive.clear()],
  ['the system has taken the helper in', {}, ({ own }) => Object.assign(own, { ppid: 1 })],
  [
    'the channel was cut',
    { ppid: 0, connected: true },
    ({ own }) => Object.assign(own, { connected: false }),
  ],
  ['the channel says so', { connected: true }, ({ own }) => own.emit('disconnect')],
  ['the input ends', { stdin: {} }, ({ stdin }) => stdin.emit('end')],
] satisfies [string, Parameters<typeof watch>[0], (watched: ReturnType<typeof watch>) => void][])(
  'the parent is gone once %s, and that is said once',
  async (_, options, happen) => {
    const watched = watch(options);
    await vi.advanceTimersByTimeAsync(3000);
    expect(watched.onParentGone).not.toHaveBeenCalled();
    happen(watched);
    // One more interval suffices for the changes that only the poll notices; the events report at
    // once.
    await vi.advanceTimersByTimeAsync(1000);
    // A second sign and a late `dispose` must not lead to a second report.
    watched.own.emit('disconnect');
    watched.monitor.dispose();
    expect(watched.onParentGone).toHaveBeenCalledOnce();
    expect([vi.getTimerCount(), watched.own.eventNames(), watched.stdin.eventNames()]).toEqual([0, [], []]);
  },
);

test.each([
  ['another process started it', { expected: 60 }],
  ['the input had ended', { stdin: { readableEnded: true } }],
])('a helper that begins when %s hears of it right after', async (_, options) => {
  // The expected 60 takes precedence over the process's own 50, so the first check finds a
  // mismatch.
  const { onParentGone } = watch(options);
  await vi.advanceTimersByTimeAsync(0);
  expect(onParentGone).toHaveBeenCalledOnce();
});
