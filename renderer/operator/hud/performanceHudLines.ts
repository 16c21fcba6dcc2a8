/*
 * Turns the merged figures of renderer and output stage into the text lines of the performance
 * display. One question steers the layout: whether any output figure is present, even a zero. The
 * formatting helpers return null for a figure that can't be shown, and the builder drops such
 * lines, except those that must stay and therefore read 'n/a'.
 */
import { describePerformanceProfile, isRaymarchVisualization } from '#engine';
import {
  OUTPUT_HUD_COUNTER_FIELDS,
  OUTPUT_HUD_RATE_FIELDS,
  type PerformanceHudMetrics,
} from './outputHudMetrics';

/** Figures that only an output stage has; any of them changes what the display shows. */
const OUTPUT_HUD_METRIC_KEYS = [...OUTPUT_HUD_RATE_FIELDS, ...OUTPUT_HUD_COUNTER_FIELDS].filter(
  (field) => !/PaintWithoutPublish/i.test(field),
);

/** One line of the display: a name and its figure. */
type HudLine = readonly [label: string, value: string];

type Figure = number | null | undefined;

/**
 * Narrows away null and undefined, and rejects NaN and Infinity too.
 */
const isFigure = (value: Figure): value is number => Number.isFinite(value);
const isAboveZero = (value: Figure): value is number => isFigure(value) && value > 0;
const withUnit = (value: Figure, decimals: number, unit: string) =>
  isFigure(value) ? `${value.toFixed(decimals)}${unit}` : null;

const compactCount = new Intl.NumberFormat('en-US', { notation: 'compact', maximumFractionDigits: 1 });

function formatHudCompactCount(value: Figure): string {
  // A missing or negative count reads '0'; 1234 reads '1.2K'.
  return isFigure(value) && value >= 0 ? compactCount.format(Math.round(value)) : '0';
}

export function formatRenderSurfaceSize(surface: PerformanceHudMetrics['renderSurface']): string | null {
  const { backingWidth: width, backingHeight: height, backingMegapixels } = surface ?? {};
  // A canvas without area has no size to tell, so the caller gets null.
  if (!isAboveZero(width) || !isAboveZero(height)) return null;
  const megapixels = isFigure(backingMegapixels) ? backingMegapixels : (width * height) / 1e6;
  return `${Math.round(width)} x ${Math.round(height)} (${megapixels.toFixed(2)} MP)`;
}

function formatPublishQueueSummary(metrics: PerformanceHudMetrics): string | null {
  const { outputDeferredPublishCount: deferred, outputCoalescedPublishCount: coalesced } = metrics;
  const pending = metrics.outputDiscardedPendingPublishCount;
  const results = metrics.outputDiscardedPublishResultCount;
  const parts: string[] = [];
  if (isAboveZero(deferred)) parts.push(`${Math.round(deferred)} deferred`);
  if (isAboveZero(coalesced)) parts.push(`${Math.round(coalesced)} coalesced`);
  // The two discard counts share one part, so one above zero is enough to show both: no pending
  // count and 3 results read '0 / 3 discarded'.
  if (isAboveZero(pending) || isAboveZero(results)) {
    parts.push(`${Math.round(pending ?? 0)} / ${Math.round(results ?? 0)} discarded`);
  }
  return parts.length > 0 ? parts.join(' · ') : null;
}

function formatPublishSummary(metrics: PerformanceHudMetrics): string {
  const { outputSuccessfulPublishCount: successful, outputPublishAttemptCount: attempts } = metrics;
  // Only when both counts are missing is there nothing to tell. A success count of 0 alone reads
  // '0 / 0'.
  if ((successful ?? attempts ?? null) === null) return 'n/a';
  return `${formatHudCompactCount(successful)} / ${formatHudCompactCount(attempts)}`;
}

function formatOutputRate({ outputFps, outputPaintFps }: PerformanceHudMetrics): string | null {
  // The output's own rate goes first; the paint rate stands in for it and says so in its unit.
  return withUnit(outputFps, 1, ' FPS') ?? withUnit(outputPaintFps, 1, ' FPS paint');
}

export const describeHudProfile = ({ qualityPreset }: PerformanceHudMetrics): string | null =>
  qualityPreset ? describePerformanceProfile(qualityPreset) : null;

/** The lines between the display's title and its canvas size, in reading order. */
export function buildPerformanceHudLines(
  metrics: PerformanceHudMetrics,
  showPublishSummary: boolean,
): HudLine[] {
  const lines: HudLine[] = [];
  // Null means no line, which lets every optional figure be added without a check of its own.
  const add = (label: string, value: string | null) => {
    if (value !== null) lines.push([label, value]);
  };
  const roundedAboveZero = (value: Figure) => (isAboveZero(value) ? String(Math.round(value)) : null);

  // Compares with null instead of testing for truth, so an output that has published 0 times still
  // counts. mergeOutputHudMetrics writes missing rates as null, and those don't.
  const hasOutput = OUTPUT_HUD_METRIC_KEYS.some((key) => (metrics[key] ?? null) !== null);
  // The renderer's target fills in where the output has none. The line itself appears only for the
  // custom preset.
  const target = (hasOutput ? metrics.outputTargetFps : null) ?? metrics.targetFps;
  if (metrics.qualityPreset === 'custom') add('Target', withUnit(target, 0, ' FPS'));

  if (hasOutput) {
    // Stage and FPS show the same field; with an output, the name tells it apart from the output's
    // own rate.
    add('Stage', withUnit(metrics.fps, 1, ' FPS') ?? 'n/a');
    add('Output', formatOutputRate(metrics));
    add('Latency', withUnit(metrics.renderCompletedToPaintMs, 2, ' ms'));
  } else {
    add('FPS', withUnit(metrics.fps, 1, '') ?? 'n/a');
    add('Frame ms', withUnit(metrics.smoothedFrameTimeMs, 2, '') ?? 'n/a');
  }
  if (showPublishSummary) add('Publish', formatPublishSummary(metrics));
  if (hasOutput) {
    add('Queue', formatPublishQueueSummary(metrics));
    add('Drops', roundedAboveZero(metrics.outputDroppedPublishCount));
    add('Failures', roundedAboveZero(metrics.outputFailedPublishCount));
    // An empty reason is no reason, hence || and not ??.
    add('Last Drop', metrics.outputLastPublishDropReason || null);
  }
  const { requestedRaymarchSteps: requested, effectiveRaymarchSteps: effective } = metrics;
  if (isRaymarchVisualization(metrics.visualizationMethod) && isAboveZero(requested)) {
    // Steps are rounded for display: 31.6 of 70 reads '32 / 70'. A missing effective count reads
    // 0.
    add('Samples', `${Math.round(effective ?? 0)} / ${Math.round(requested)}`);
  }
  return lines;
}
