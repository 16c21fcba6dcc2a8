/** Runs one piece of work after the other, in the order in which they were given. */
interface SerialWorkQueue {
  /** Starts once everything given before has settled, however that ended. */
  enqueue<Result>(work: () => Result | PromiseLike<Result>): Promise<Result>;
}

export function createSerialWorkQueue(): SerialWorkQueue {
  let tail: Promise<unknown> = Promise.resolve();
  return {
    enqueue(work) {
      const result = tail.then(work, work);
      tail = result;
      return result;
    },
  };
}
