/** A controller that says this soon what it was told only repeats it. */
const ECHO_WINDOW_MS = 100;

/**
 * Knows a controller's echoes from what somebody plays on it. Echoes may be late: while a control moves, they would pull
 * it back to where it was.
 */
export interface EchoMemory<Value> {
  noteSent(source: string, value: Value): void;
  /** From now on the controller leads, and may say anything again that it was told before. */
  noteInput(source: string): void;
  isEcho(source: string, value: Value): boolean;
  clear(): void;
}

export function createEchoMemory<Value>({
  now,
  isSame = Object.is,
}: {
  now(): number;
  isSame?(left: Value, right: Value): boolean;
}): EchoMemory<Value> {
  const sent = new Map<string, readonly { readonly value: Value; readonly atMs: number }[]>();
  const readRecent = (source: string) =>
    (sent.get(source) ?? []).filter(({ atMs }) => now() - atMs <= ECHO_WINDOW_MS);
  return {
    noteSent: (source, value) => {
      sent.set(source, [...readRecent(source), { value, atMs: now() }]);
    },
    noteInput: (source) => {
      sent.delete(source);
    },
    isEcho: (source, value) => readRecent(source).some((recent) => isSame(recent.value, value)),
    clear: () => sent.clear(),
  };
}
