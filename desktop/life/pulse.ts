const TICK_MS = 1000;
/** From here on it counts as silent. */
const SILENT_TICKS = 3;
/** From here on nobody waits for it any more. */
const LOST_TICKS = 15;

interface PulseOptions {
  /** There is somebody who should speak. */
  isExpected(): boolean;
  /** Has it say anything at all: who does nothing says nothing by itself. */
  ask(): void;
  /** It has fallen silent, or speaks again. */
  onChange?(): void;
  /** It stays silent, and no request could end it. */
  onLost(): void;
}

/**
 * Notices a process or a page that has stopped without having ended. It counts ticks instead of time: whoever stood
 * still himself has missed nothing.
 */
export function createPulse({ isExpected, ask, onChange, onLost }: PulseOptions) {
  let silentTicks = 0;
  const isSilent = () => silentTicks >= SILENT_TICKS;

  const timer = setInterval(() => {
    silentTicks = isExpected() ? silentTicks + 1 : 0;
    if (silentTicks === 1) ask();
    if (silentTicks === SILENT_TICKS) onChange?.();
    if (silentTicks === LOST_TICKS) onLost();
  }, TICK_MS);
  timer.unref();

  return {
    isSilent,
    noteWord() {
      const wasSilent = isSilent();
      silentTicks = 0;
      if (wasSilent) onChange?.();
    },
    dispose: () => clearInterval(timer),
  };
}
