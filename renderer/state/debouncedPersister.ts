/**
 * Delays writes until changes have come to rest, so that turning a knob costs one write. Changes that never rest are
 * written now and then all the same.
 */
interface DebouncedPersister<Payload> {
  /** Persists this payload after the delay, in place of any that still waits. */
  schedule(payload: Payload): void;
  /** Persists this payload now and forgets any that still waits. */
  flush(payload: Payload): void;
  /** Persists now what still waits, if anything does. */
  flushPending(): void;
  cancel(): void;
}

export function createDebouncedPersister<Payload, Timer = ReturnType<typeof setTimeout>>({
  persist,
  delay = 500,
  longestDelay = 3000,
  setTimeoutFn = (callback, delayMs) => setTimeout(callback, delayMs) as Timer,
  clearTimeoutFn = (timer) => clearTimeout(timer as ReturnType<typeof setTimeout>),
}: {
  persist: (payload: Payload) => void;
  delay?: number;
  longestDelay?: number;
  setTimeoutFn?: (callback: () => void, delayMs: number) => Timer;
  clearTimeoutFn?: (timer: Timer) => void;
}): DebouncedPersister<Payload> {
  let pending: { payload: Payload; restTimer: Timer; lastTimer: Timer } | null = null;

  function cancel(): void {
    if (!pending) return;
    clearTimeoutFn(pending.restTimer);
    clearTimeoutFn(pending.lastTimer);
    pending = null;
  }
  function flush(payload: Payload): void {
    cancel();
    persist(payload);
  }
  function flushPending(): void {
    if (pending) flush(pending.payload);
  }
  return {
    schedule(payload) {
      if (pending) clearTimeoutFn(pending.restTimer);
      const lastTimer = pending?.lastTimer ?? setTimeoutFn(flushPending, longestDelay);
      pending = { payload, restTimer: setTimeoutFn(flushPending, delay), lastTimer };
    },
    flush,
    flushPending,
    cancel,
  };
}
