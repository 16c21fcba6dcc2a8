import { useEffect, useState } from 'react';
import type { PerformanceHudMetrics } from '../../operator/hud/outputHudMetrics';
import { OUTPUT_METRICS_EVENT_INTERVAL_MS, OUTPUT_METRICS_UPDATED_EVENT } from './outputMetrics';
import { readPerformanceHudSnapshot } from './stageHudMetrics';

/** The program's figures for a display, read as often as anybody can read them. Null while disabled. */
export function useProgramFigures(enabled: boolean): PerformanceHudMetrics | null {
  const [figures, setFigures] = useState<PerformanceHudMetrics | null>(null);
  useEffect(() => {
    if (!enabled) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    let lastReadAt = 0;
    const read = () => {
      clearTimeout(timer);
      timer = undefined;
      lastReadAt = performance.now();
      setFigures(readPerformanceHudSnapshot());
    };
    const follow = () => {
      const waitMs = OUTPUT_METRICS_EVENT_INTERVAL_MS - (performance.now() - lastReadAt);
      if (waitMs <= 0) read();
      else timer ??= setTimeout(read, waitMs);
    };
    read();
    window.addEventListener(OUTPUT_METRICS_UPDATED_EVENT, follow);
    return () => {
      clearTimeout(timer);
      window.removeEventListener(OUTPUT_METRICS_UPDATED_EVENT, follow);
      setFigures(null);
    };
  }, [enabled]);
  return figures;
}
