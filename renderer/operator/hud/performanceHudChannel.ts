import type { ExternalStore } from '../../page/externalStoreSnapshot';
import type { PerformanceHudSnapshot } from '../../visualizer/loop/performanceHudSnapshot';

/** Carries the renderer's figures to the displays that show them, past all components between the two. */
export interface PerformanceHudChannel extends ExternalStore<PerformanceHudSnapshot | null> {
  /** Null takes the figures away. */
  publish(snapshot: PerformanceHudSnapshot | null): void;
}

export function createPerformanceHudChannel(): PerformanceHudChannel {
  const listeners = new Set<() => void>();
  let newest: PerformanceHudSnapshot | null = null;
  return {
    publish(snapshot) {
      if (snapshot === newest) return;
      newest = snapshot;
      for (const listener of [...listeners]) listener();
    },
    getSnapshot: () => newest,
    subscribe(listener) {
      listeners.add(listener);
      return () => {
        listeners.delete(listener);
      };
    },
  };
}
