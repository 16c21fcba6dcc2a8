import type { PowerSaveBlocker } from '#shell';

/** Keeps the screens awake while a show is live. */
export interface PowerSaveBlockerRuntime {
  /** Follows the program output through its phases; null stands for no output. */
  syncOutputPhase(phase: string | null): void;
  isStarted(): boolean;
  dispose(): void;
}

/** A live show that passes through a transition is still a show; one that is only on its way to live isn't yet. */
export function shouldBlockForPhase(phase: string | null, lastStableLivePhase: boolean): boolean {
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

  const isStarted = () => blockerId !== null && powerSaveBlocker.isStarted(blockerId);

  function stop() {
    if (isStarted()) powerSaveBlocker.stop(blockerId!);
    blockerId = null;
  }

  return {
    syncOutputPhase(phase) {
      if (!shouldBlockForPhase(phase, lastStableLivePhase)) stop();
      else if (!isStarted()) blockerId = powerSaveBlocker.start(blockerType);
      if (phase !== 'transitioning-live') lastStableLivePhase = phase === 'live';
    },
    isStarted,
    dispose() {
      lastStableLivePhase = false;
      stop();
    },
  };
}
