import type { PerformanceHudSnapshot } from '../../visualizer/loop/performanceHudSnapshot';

/** Figures that an output stage always has once it has any: missing ones are shown as missing. */
export const OUTPUT_HUD_RATE_FIELDS = [
  'outputTargetFps',
  'outputFps',
  'outputPaintFps',
  'renderCompletedToPaintMs',
] as const;

/** Figures of an output stage that come and go: the last known one stays. */
export const OUTPUT_HUD_COUNTER_FIELDS = [
  'lastInvalidateToPaintMs',
  'stageRenderLeadMs',
  'stageRenderCoalescedRequestCount',
  'outputPublishAttemptCount',
  'outputDeferredPublishCount',
  'outputCoalescedPublishCount',
  'outputDiscardedPendingPublishCount',
  'outputDiscardedPublishResultCount',
  'outputSuccessfulPublishCount',
  'outputDroppedPublishCount',
  'outputFailedPublishCount',
  'outputPaintWithoutPublishCount',
  'outputConsecutivePaintWithoutPublishCount',
  'outputLastPublishDropReason',
  'outputLastPublishDurationMs',
  'outputAveragePublishDurationMs',
] as const;

type OutputHudField = (typeof OUTPUT_HUD_RATE_FIELDS)[number] | (typeof OUTPUT_HUD_COUNTER_FIELDS)[number];

/** What an output stage measures of the pictures that it renders and publishes. */
export type OutputHudMetrics = {
  readonly [Field in OutputHudField]?:
    | (Field extends 'outputLastPublishDropReason' ? string : number)
    | null
    | undefined;
};

/** What the performance display shows: the renderer's figures, the output stage's, or both. */
export type PerformanceHudMetrics = Partial<PerformanceHudSnapshot> & OutputHudMetrics;

export function mergeOutputHudMetrics(
  snapshot: PerformanceHudMetrics | null,
  output: OutputHudMetrics | null,
): PerformanceHudMetrics | null {
  const counters = OUTPUT_HUD_COUNTER_FIELDS.filter((field) => (output?.[field] ?? null) !== null);
  const hasRates = OUTPUT_HUD_RATE_FIELDS.some((field) => (output?.[field] ?? null) !== null);
  if (!output || (!hasRates && counters.length === 0)) return snapshot && { ...snapshot };
  return {
    ...snapshot,
    ...Object.fromEntries(OUTPUT_HUD_RATE_FIELDS.map((field) => [field, output[field] ?? null])),
    ...Object.fromEntries(counters.map((field) => [field, output[field]])),
  };
}
