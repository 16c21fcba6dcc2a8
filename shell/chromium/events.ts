import type { CancelableEvent, Events } from '../contract';

type Table = Record<string, readonly unknown[]>;
type Listener = (...values: readonly unknown[]) => void;

/** The raising side of `Events`; whoever makes it hands out only the hearing side. */
export interface EventSource<T extends Table> extends Events<T> {
  emit<Name extends keyof T>(name: Name, ...values: T[Name]): void;
  /** The three operations alone, to be spread into a public record. */
  readonly events: Events<T>;
}

/**
 * A listener that throws ends neither the others nor whoever raised the event: its error is thrown on its own,
 * where the process's handlers for uncaught errors see it. `awaited` hears that somebody listens from now on.
 */
export function createEvents<T extends Table>(awaited?: (name: keyof T) => void): EventSource<T> {
  const listeners = new Map<keyof T, { listener: Listener; once: boolean }[]>();

  const add = (name: keyof T, listener: Listener, once: boolean) => {
    listeners.set(name, [...(listeners.get(name) ?? []), { listener, once }]);
    awaited?.(name);
  };
  const off = (name: keyof T, listener: Listener) => {
    const held = listeners.get(name) ?? [];
    const index = held.findLastIndex((entry) => entry.listener === listener);
    if (index >= 0) listeners.set(name, held.toSpliced(index, 1));
  };
  const events: Events<T> = {
    on: (name, listener) => add(name, listener as unknown as Listener, false),
    once: (name, listener) => add(name, listener as unknown as Listener, true),
    off: (name, listener) => off(name, listener as unknown as Listener),
  };
  return {
    ...events,
    events,
    emit(name, ...values) {
      for (const { listener, once } of listeners.get(name) ?? []) {
        if (once) off(name, listener);
        try {
          listener(...values);
        } catch (error) {
          queueMicrotask(() => {
            throw error;
          });
        }
      }
    },
  };
}

/** Raises an event that listeners may hold back; true when one did. */
export function isHeldBack(raise: (event: CancelableEvent) => void): boolean {
  let held = false;
  raise({
    preventDefault() {
      held = true;
    },
  });
  return held;
}
