/*
 * Pins the exact lines and their order for typical sets of figures, with and without an output
 * stage, and the text for the canvas size. Each case lists the whole display, so an extra line
 * fails as well as a missing one.
 */
import { expect, test } from 'vitest';
import type { PerformanceHudMetrics } from './outputHudMetrics';
import { buildPerformanceHudLines, formatRenderSurfaceSize } from './performanceHudLines';

const local = { fps: 59.94, smoothedFrameTimeMs: 16.683, qualityPreset: 'custom', targetFps: 72 };
/**
 * The cast allows a surface without backingMegapixels, which is the case under test.
 */
const surface = (backingWidth: number, backingHeight: number) =>
  ({ backingWidth, backingHeight }) as PerformanceHudMetrics['renderSurface'];

// In the last case the output's target of 30 replaces the local 72, and fps moves from the FPS
// line to Stage. The 1234 publishes of 1500 attempts read '1.2K / 1.5K'.
test.each<[string, PerformanceHudMetrics, string[]]>([
  ['a local picture', local, ['Target: 72 FPS', 'FPS: 59.9', 'Frame ms: 16.68', 'Publish: n/a']],
  [
    'missing figures',
    { qualityPreset: 'auto', targetFps: 60, fps: Number.NaN },
    ['FPS: n/a', 'Frame ms: n/a', 'Publish: n/a'],
  ],
  [
    'samples',
    { visualizationMethod: 'raymarch', requestedRaymarchSteps: 70, effectiveRaymarchSteps: 31.6 },
    ['FPS: n/a', 'Frame ms: n/a', 'Publish: n/a', 'Samples: 32 / 70'],
  ],
  ['an output that counts from 0', { outputSuccessfulPublishCount: 0 }, ['Stage: n/a', 'Publish: 0 / 0']],
  [
    'an output in trouble',
    {
      ...local,
      outputTargetFps: 30,
      outputPaintFps: 59.94,
      outputSuccessfulPublishCount: 1234,
      outputPublishAttemptCount: 1500,
      outputDeferredPublishCount: 2,
      outputDiscardedPublishResultCount: 3,
      outputDroppedPublishCount: 4,
      outputLastPublishDropReason: 'no texture',
    },
    [
      'Target: 30 FPS',
      'Stage: 59.9 FPS',
      'Output: 59.9 FPS paint',
      'Publish: 1.2K / 1.5K',
      'Queue: 2 deferred · 0 / 3 discarded',
      'Drops: 4',
      'Last Drop: no texture',
    ],
  ],
])('%s', (_case, metrics, lines) => {
  expect(buildPerformanceHudLines(metrics, true).map((line) => line.join(': '))).toEqual(lines);
});

test('the canvas size counts its own pixels when nobody did', () => {
  // 1920 times 1080 is 2,073,600 pixels, hence 2.07.
  expect(formatRenderSurfaceSize(surface(1920, 1080))).toBe('1920 x 1080 (2.07 MP)');
  expect(formatRenderSurfaceSize(surface(0, 1080))).toBeNull();
});
