/** Refuses the result of a callback that goes on working after it has returned; what becomes of it is ignored. */
export function assertSynchronousResult(result: unknown, message: string): void {
  const pending = result as PromiseLike<unknown> | null | undefined;
  if (typeof pending?.then !== 'function') return;
  pending.then(ignore, ignore);
  throw new TypeError(message);
}

function ignore(): void {}
