/*
 * Plays a simulated control and controller against the feedback on a fake clock. What the feedback
 * sends may come back as an echo after a delay; whatever isn't taken for an echo counts as input,
 * moves the control, and causes news again. The tests check that the last value of a hand stands,
 * that echoes don't pull a moving control back, and that the loop comes to rest.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createControllerFeedback } from './controllerFeedback';

// The feedback gets no clock or timers of its own here and picks up the global ones when it is
// created, so they must be faked before play runs.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** One control, played from a controller that passes on what it is told after so many milliseconds, or never. */
function play(echoMs: number | null) {
  const control = { value: 0, inputs: 0 };
  const told: number[] = [];
  const feedback = createControllerFeedback({
    readStates: () => [['fader', control.value]],
    send(value) {
      told.push(value);
      if (echoMs !== null) setTimeout(hear, echoMs, value);
    },
  });
  // A page takes some time to apply a value, and to say so.
  const set = (value: number) => {
    control.value = value;
    setTimeout(feedback.tellNews, 20);
  };
  function hear(value: number) {
    // The echo check must come before noteInput, which would otherwise mark the echo itself as a
    // hand's movement.
    if (feedback.isEcho('fader', (message) => message === value)) return;
    feedback.noteInput('fader');
    control.inputs++;
    setTimeout(set, 8, value);
  }
  feedback.tellNews();
  // Lets the first news, value 0, go out and its echo come back before a gesture begins.
  vi.advanceTimersByTime(1000);
  return { control, told, set, hear };
}

/** Values, and the pauses before them. */
const GESTURES = {
  sweep: Array.from({ length: 40 }, (_, step) => [10, step + 1]),
  'sweep and two late corrections': [
    [0, 10],
    [10, 20],
    [10, 30],
    [130, 32],
    [10, 33],
    [170, 31],
    [15, 29],
  ],
  'sweep, and back to where it rested': [
    [0, 10],
    [10, 20],
    [130, 25],
    [40, 20],
  ],
} as const;

test.each([null, 0, 5, 20, 50, 90, 120, 150, 200])('a hand wins against echoes after %s ms', (echoMs) => {
  for (const [name, gesture] of Object.entries(GESTURES)) {
    const { control, told, hear } = play(echoMs);
    for (const [pauseMs, value] of gesture) {
      vi.advanceTimersByTime(pauseMs!);
      hear(value!);
    }
    vi.advanceTimersByTime(1000);
    const end = gesture.at(-1)![1]!;
    expect([name, control.value, told.at(-1)]).toEqual([name, end, end]);
    const { inputs } = control;
    // Ten more seconds without new input show that no echo keeps circling between control and
    // controller.
    vi.advanceTimersByTime(10_000);
    expect(control.inputs).toBe(inputs);
  }
});

test.each([20, 90, 150, 200])(
  'a control that moves by itself is not pulled back by echoes after %s ms',
  (echoMs) => {
    const { control, set } = play(echoMs);
    // Forty steps of 16 ms last 640 ms, longer than the slowest echo, so old values return while
    // newer ones are being set.
    for (let value = 1; value <= 40; value++) {
      set(value);
      vi.advanceTimersByTime(16);
      expect(control.value).toBe(value);
    }
    vi.advanceTimersByTime(1000);
    expect(control.value).toBe(40);
  },
);

test('a button that flashes at the pace of the feedback is heard each time', () => {
  const { control, hear } = play(null);
  for (const value of [1, 0, 1, 0, 1, 0]) {
    hear(value);
    // Longer than the 100 ms of rest, so each value is told before the next press. The second 1
    // comes 160 ms after the first was told and must still count as played.
    vi.advanceTimersByTime(130);
    expect(control.value).toBe(value);
  }
});
