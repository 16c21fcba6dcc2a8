import type { RendererFramePerformance } from '#shared';
import { createFrameTimeSampler } from './frameTimeSampler';

const rendererFrameTimeSampler = createFrameTimeSampler();
let isSampling = false;

/** Measures the page's frames from now on. Returns what ends it. */
export function startFrameTimeSampling(): () => void {
  if (isSampling) return () => {};
  isSampling = true;
  const { reset, frame, longFrame } = rendererFrameTimeSampler;
  const follow = (timestamp: number) => {
    if (document.hidden) reset();
    else frame(timestamp);
    pending = requestAnimationFrame(follow);
  };
  let pending = requestAnimationFrame(follow);
  document.addEventListener('visibilitychange', reset);

  let observer: PerformanceObserver | null = null;
  if (PerformanceObserver.supportedEntryTypes.includes('long-animation-frame')) {
    observer = new PerformanceObserver((list) => list.getEntries().forEach(longFrame));
    observer.observe({ type: 'long-animation-frame' });
  }
  return () => {
    cancelAnimationFrame(pending);
    document.removeEventListener('visibilitychange', reset);
    observer?.disconnect();
    reset();
    isSampling = false;
  };
}

export function readRendererFramePerformance(): RendererFramePerformance {
  return { ...rendererFrameTimeSampler.read(performance.now()), capturedAtUnixMs: Date.now() };
}
