const handlers = new Set<() => unknown>();

/** Lets the interface reach the page's MIDI without knowing who runs it. */
export function registerMidiRetryHandler(handler: () => unknown): () => void {
  if (typeof handler !== 'function') return () => {};
  handlers.add(handler);
  return () => {
    handlers.delete(handler);
  };
}

export function retryMidiInputs(): void {
  for (const handler of [...handlers]) handler();
}
