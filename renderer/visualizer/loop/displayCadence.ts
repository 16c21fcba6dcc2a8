import type { RuntimeDiagnostics } from '../diagnostics/runtimeDiagnostics';

const SHORTEST_PERIOD_MS = 1000 / 240;
const LONGEST_PERIOD_MS = 1000 / 24;
const MIN_SAMPLES = 16;
const QUANTILE = 0.25;

type CadenceDiagnostics = Pick<
  RuntimeDiagnostics,
  'displayCadence' | 'lastFrameStartedAtMs' | 'lastCompletedFrameAtMs'
>;

/**
 * Learns the display's refresh period from the spacing of frame callbacks. Only intervals in which the GPU
 * was mostly idle count: a busy GPU delays the callbacks, and its own pace would pass for the display's.
 */
export function sampleDisplayCadence(
  diagnostics: CadenceDiagnostics,
  { tickAtMs, freeRunning }: { tickAtMs: number; freeRunning: boolean },
): void {
  const cadence = diagnostics.displayCadence;
  const previousMs = cadence.lastTickAtMs;
  cadence.lastTickAtMs = freeRunning ? tickAtMs : null;
  if (previousMs === null || !freeRunning) return;

  const intervalMs = tickAtMs - previousMs;
  if (intervalMs < SHORTEST_PERIOD_MS || intervalMs > LONGEST_PERIOD_MS) return;
  const { lastFrameStartedAtMs: startedMs, lastCompletedFrameAtMs: completedMs } = diagnostics;
  if (startedMs !== null && (completedMs === null || completedMs < startedMs)) return;
  if (completedMs !== null && completedMs > previousMs + intervalMs / 2) return;

  const { samples, scratch } = cadence;
  samples[cadence.nextSampleIndex] = intervalMs;
  cadence.nextSampleIndex = (cadence.nextSampleIndex + 1) % samples.length;
  cadence.sampleCount = Math.min(samples.length, cadence.sampleCount + 1);
  if (cadence.sampleCount < MIN_SAMPLES) return;
  scratch.set(samples);
  const sorted = scratch.subarray(0, cadence.sampleCount).sort();
  cadence.periodMs = sorted[Math.floor(cadence.sampleCount * QUANTILE)];
}
