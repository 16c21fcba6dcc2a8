import type { PowerSaveBlocker } from '#shell';

/** Keeps the screens awake while a show is live. */
interface PowerSaveBlockerRuntime {
  /** Follows the program output through its phases; null stands for no output. */
  syncOutputPhase(phase: string | null): void;
  isStarted(): boolean;
  dispose(): void;
}

/** Where nothing can hold the screens, there is no use in trying with every status. */
export const HOLD_AGAIN_AFTER_MS = 60_000;

/** A live show that passes through a transition is still a show; one that is only on its way to live isn't yet. */
function shouldBlockForPhase(phase: string | null, lastStableLivePhase: boolean): boolean {
  return phase === 'live' || (phase === 'transitioning-live' && lastStableLivePhase);
}

export function createPowerSaveBlockerRuntime({
  powerSaveBlocker,
  blockerType = 'prevent-display-sleep',
}: {
  powerSaveBlocker: PowerSaveBlocker;
  blockerType?: Parameters<PowerSaveBlocker['start']>[0];
}): PowerSaveBlockerRuntime {
  let blockerId: number | null = null;
  let lastStableLivePhase = false;
  let startedAtMs = Number.NEGATIVE_INFINITY;

  const isStarted = () => blockerId !== null && powerSaveBlocker.isStarted(blockerId);

  function stop() {
    if (isStarted()) powerSaveBlocker.stop(blockerId!);
    blockerId = null;
    startedAtMs = Number.NEGATIVE_INFINITY;
  }

  function start() {
    if (isStarted() || performance.now() - startedAtMs < HOLD_AGAIN_AFTER_MS) return;
    startedAtMs = performance.now();
    blockerId = powerSaveBlocker.start(blockerType);
  }

  return {
    syncOutputPhase(phase) {
      if (!shouldBlockForPhase(phase, lastStableLivePhase)) stop();
      else start();
      if (phase !== 'transitioning-live') lastStableLivePhase = phase === 'live';
    },
    isStarted,
    dispose() {
      lastStableLivePhase = false;
      stop();
    },
  };
}
