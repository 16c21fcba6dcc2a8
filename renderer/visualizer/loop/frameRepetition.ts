/** A picture that somebody has taken from the canvas. */
export interface TakenFrame {
  /** Gives it out. What was given last may be given again. */
  give(): void;
  drop(): void;
}

/**
 * Lets a picture in which nothing changes be finished and given out again, as often as if it were drawn each time: who
 * receives it must not take it for lost.
 */
export function createFrameRepetition() {
  /** Stands for the picture that was drawn last. */
  let newest: object | null = null;
  let given: TakenFrame | null = null;
  let finishedAtMs = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function end() {
    clearTimeout(timer);
    newest = given = null;
  }

  return {
    /** Whether the picture that was drawn last is out. */
    get isPossible() {
      return given !== null;
    },
    /** Another picture is drawn. Answers how it is given out, which may be after a still newer one was begun. */
    begin() {
      end();
      const own = {};
      newest = own;
      return (frame: TakenFrame) => {
        frame.give();
        if (newest !== own) return;
        given = frame;
        finishedAtMs = performance.now();
      };
    },
    /** Finishes it once more when the period since the last time is over. */
    repeat(periodMs: number, finish: () => void) {
      clearTimeout(timer);
      timer = setTimeout(
        () => {
          finish();
          finishedAtMs = performance.now();
          given?.give();
        },
        finishedAtMs + periodMs - performance.now(),
      );
    },
    end,
  };
}
