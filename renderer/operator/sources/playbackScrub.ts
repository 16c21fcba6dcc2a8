const SCRUB_PHASES = Object.freeze({
  idle: 'idle',
  scrubbing: 'scrubbing',
  committing: 'committing',
} as const);
type ScrubPhase = keyof typeof SCRUB_PHASES;

/** What a drag along the timeline asks of the player. */
export interface ScrubActions {
  beginScrub(seconds?: number): Promise<void>;
  previewScrub(seconds: number): void;
  commitScrub(seconds?: number): Promise<void>;
  cancelScrub(): Promise<void>;
}

/**
 * Turns presses, moves and releases on the timeline into steps of the player. Steps take their time, so several
 * gestures may be under way at once: only the newest one settles the timeline.
 */
export function createPlaybackScrub({
  readActions,
  paint,
  paintClock,
}: {
  readonly readActions: () => ScrubActions;
  readonly paint: (seconds: number) => void;
  /** Back to where the player is. */
  readonly paintClock: () => void;
}) {
  let phase: ScrubPhase = SCRUB_PHASES.idle;
  let generation = 0;
  let isDragging = false;
  let pendingStart: { readonly generation: number; readonly settled: Promise<void> } | null = null;

  function abandon(): void {
    generation += 1;
    phase = SCRUB_PHASES.idle;
    isDragging = false;
    pendingStart = null;
  }

  async function settle(step: () => Promise<void>): Promise<void> {
    const current = generation;
    phase = SCRUB_PHASES.committing;
    isDragging = false;
    if (pendingStart?.generation === current) await pendingStart.settled;
    if (generation !== current) return;
    try {
      await step();
    } catch {
      // The timeline shows where the player really is.
    }
    if (generation !== current) return;
    phase = SCRUB_PHASES.idle;
    pendingStart = null;
    paintClock();
  }

  const commit = (seconds: number) => settle(() => readActions().commitScrub(seconds));

  return {
    isIdle: () => phase === SCRUB_PHASES.idle,
    /** The file can't be sought any more: what is still under way changes nothing here. */
    abandon,
    press(seconds: number): void {
      const current = ++generation;
      phase = SCRUB_PHASES.scrubbing;
      isDragging = true;
      paint(seconds);
      const settled = Promise.resolve()
        .then(() => readActions().beginScrub(seconds))
        .catch(() => {
          if (generation !== current) return;
          isDragging = false;
          phase = SCRUB_PHASES.idle;
          paintClock();
        });
      pendingStart = { generation: current, settled };
    },
    /** A move while dragging, or else a step of the keyboard, which seeks at once. */
    change(seconds: number): void {
      paint(seconds);
      if (isDragging) {
        readActions().previewScrub(seconds);
        return;
      }
      generation += 1;
      pendingStart = null;
      void commit(seconds);
    },
    release(seconds: number): void {
      if (isDragging) void commit(seconds);
    },
    cancel(): void {
      if (isDragging) void settle(() => readActions().cancelScrub());
    },
  };
}
