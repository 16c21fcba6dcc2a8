import { createDeferred, type Deferred } from '#engine';

/** Requests that the other process still has to answer, under numbers that are never used twice. */
interface PendingRequests {
  /**
   * Sends one request under the next number and settles with its answer, however long that takes. Null when it
   * could not be sent.
   */
  ask(send: (requestId: number) => boolean): Promise<unknown> | null;
  /** A number that isn't waited for is ignored. */
  settle(requestId: unknown, failure: Error | null, result: unknown): void;
  /** The other process is gone, and every answer with it. */
  rejectAll(reason: string): void;
}

export function createPendingRequests(): PendingRequests {
  const pending = new Map<unknown, Deferred<unknown>>();
  let lastRequestId = 0;

  return {
    ask(send) {
      const requestId = ++lastRequestId;
      const answer = createDeferred<unknown>();
      pending.set(requestId, answer);
      if (send(requestId)) return answer.promise;
      pending.delete(requestId);
      return null;
    },
    settle(requestId, failure, result) {
      const request = pending.get(requestId);
      pending.delete(requestId);
      if (failure) request?.reject(failure);
      else request?.resolve(result);
    },
    rejectAll(reason) {
      const requests = [...pending.values()];
      pending.clear();
      const failure = new Error(reason);
      for (const request of requests) request.reject(failure);
    },
  };
}
