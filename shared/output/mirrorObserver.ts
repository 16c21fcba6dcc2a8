/** Whoever only watches: what it answers, throws or rejects is nothing to the one that it watches. */
export type MirrorObserver<Values extends readonly unknown[]> =
  ((...values: Values) => unknown) | null | undefined;

/** Tells an observer, if there is one. Its failure never reaches the caller. */
export function notifyMirrorObserver<Values extends readonly unknown[]>(
  observer: MirrorObserver<Values>,
  ...values: Values
): void {
  readMirrorObserver(observer, null, ...values);
}

/** What an observer answers, or the fallback when it is missing or fails, at once or later. */
export function readMirrorObserver<Result, Fallback, Values extends readonly unknown[]>(
  observer: ((...values: Values) => Result) | null | undefined,
  fallback: Fallback,
  ...values: Values
): Result | Fallback | Promise<Awaited<Result> | Fallback> {
  if (typeof observer !== 'function') return fallback;
  try {
    const result = observer(...values);
    return result instanceof Promise ? result.catch(() => fallback) : result;
  } catch {
    return fallback;
  }
}
