/** Lets one submission at a time through to the GPU, so that script never queues frames ahead of it. */
export interface GpuSubmissionGate {
  /** Whether the GPU is free. Throws the failure of an earlier completion: that renderer is past saving. */
  canSubmit(): boolean;
  /** Takes the slot until the GPU reports the work submitted so far as done. */
  markSubmitted(): Promise<unknown>;
  /** Closes the gate for good and waits for what is under way. */
  drain(): Promise<void>;
}

export function createGpuSubmissionGate({
  completeSubmittedWork,
}: {
  completeSubmittedWork: () => Promise<unknown>;
}): GpuSubmissionGate {
  let inFlight: Promise<unknown> | null = null;
  let failure: { readonly reason: unknown } | null = null;
  let closed = false;

  const rethrowFailure = () => {
    if (failure) throw failure.reason;
  };

  return {
    canSubmit() {
      rethrowFailure();
      return !closed && inFlight === null;
    },
    markSubmitted() {
      rethrowFailure();
      if (closed || inFlight) throw new Error('GPU submission capacity is unavailable');
      const completion = completeSubmittedWork();
      inFlight = completion.then(
        () => {
          inFlight = null;
        },
        (reason) => {
          failure = { reason };
          inFlight = null;
        },
      );
      return completion;
    },
    async drain() {
      closed = true;
      await inFlight;
      rethrowFailure();
    },
  };
}
