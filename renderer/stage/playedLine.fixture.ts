/**
 * Plays a pair of message ports with timers, so that delay, silence and loss can be brought about
 * at will. A posted message is cloned and told to the other end's listeners later, unless the line
 * has gone deaf or an end has closed by then.
 */
type Listener = (event?: unknown) => void;

/** A line between two processes. It may go deaf before either end learns that it is broken. */
export function createPlayedLine(pickMs: (longestMs: number) => number) {
  let isDeaf = false;
  let isBroken = false;
  const ends = [0, 1].map(() => ({
    listeners: new Map<string, Set<Listener>>(),
    isOpen: true,
    arrivesAt: 0,
  }));
  const tell = (end: number, name: string, event?: unknown) => {
    if (!ends[end]!.isOpen) return;
    for (const listener of [...(ends[end]!.listeners.get(name) ?? [])]) listener(event);
  };
  /** Nobody is told who hasn't begun to listen. */
  const lose = (end: number) => {
    if (ends[end]!.listeners.size === 0) return;
    tell(end, 'close');
    ends[end]!.isOpen = false;
  };
  // The closing end hears nothing of it; the other is told up to 4 ms later if pickMs stays below
  // its limit.
  const close = (end: number) => {
    ends[end]!.isOpen = false;
    setTimeout(() => lose(1 - end), pickMs(5));
  };
  const createEnd = (end: number) => {
    const add = (name: string, listener: Listener) => {
      const { listeners } = ends[end]!;
      listeners.set(name, (listeners.get(name) ?? new Set()).add(listener));
    };
    return {
      on: add,
      addEventListener: add,
      removeEventListener: (name: string, listener: Listener) =>
        ends[end]!.listeners.get(name)?.delete(listener),
      start() {
        if (isBroken) setTimeout(() => lose(end));
      },
      close: () => close(end),
      postMessage(message: unknown) {
        const other = ends[1 - end]!;
        if (isDeaf || !ends[end]!.isOpen) return;
        const data = structuredClone(message);
        // Keeps messages in order. If one sent at 0 is due at 11, another sent at 2 with a delay
        // of 3 would be due at 5 and is held back to 11.
        other.arrivesAt = Math.max(other.arrivesAt, Date.now() + pickMs(12));
        setTimeout(() => !isDeaf && tell(1 - end, 'message', { data }), other.arrivesAt - Date.now());
      },
    };
  };
  return {
    ends: [createEnd(0), createEnd(1)] as const,
    async break(afterMs: number) {
      isDeaf = true;
      await new Promise((resolve) => setTimeout(resolve, afterMs));
      isBroken = true;
      for (const end of [0, 1]) lose(end);
    },
  };
}
export type PlayedLine = ReturnType<typeof createPlayedLine>;
