// Tables of a new basis take tens of milliseconds of plain arithmetic. Written as generators that pause now and
// then, they can be built between frames, or at once by whoever cannot wait.

/** Work that may pause at every `yield`. */
export type SlicedWork<Result> = Generator<void, Result, void>;

/** Shorter than half a frame, so that animation goes on. */
const SLICE_MS = 6;

export function finishWork<Result>(work: SlicedWork<Result>): Result {
  for (;;) {
    const { done, value } = work.next();
    if (done) return value as Result;
  }
}

/** Lets the page go on with frames and events. */
const breathe = () =>
  new Promise<void>((resolve) => {
    setTimeout(resolve, 0);
  });

/** Works off at most a slice at a time and lets the page breathe in between; stops when `isCancelled` says so. */
export async function finishWorkInSlices(
  work: SlicedWork<unknown>,
  isCancelled: () => boolean,
): Promise<void> {
  for (;;) {
    const sliceEnd = performance.now() + SLICE_MS;
    do {
      if (work.next().done) return;
    } while (performance.now() < sliceEnd);
    await breathe();
    if (isCancelled()) return;
  }
}

/** Starts tasks one after the other, with a breath before each, and waits for all: what they wait for may overlap. */
export async function startInTurn(tasks: readonly (() => Promise<unknown>)[]): Promise<void> {
  const running: Promise<unknown>[] = [];
  for (const task of tasks) {
    await breathe();
    const result = task();
    result.catch(() => {}); // told below
    running.push(result);
  }
  await Promise.all(running);
}
